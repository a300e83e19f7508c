import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import Mover from 'toolkit/Mover'
import config from '../../config'
import type Extent from '../../geometry/Extent'
import type Point from '../../geometry/Point'
import type CorvaneMap from '../../map'
import arrowStep from '../arrowStep'

/**
 * The box in an overview map that marks what the main map shows. Moving the box moves the main map. "move" then reports
 * the new center for the overview.
 */
export default class ViewBox extends Evented<{ move: { center: Point } }> {
  #following: Handle | null = null
  /** The extent that the box marks. */
  #focus: Extent | null = null
  #drawnAt = { left: 0, top: 0 }
  #isHeld = false
  /** Whether the main map is moving to where the user put the box. */
  #leads = false

  constructor(
    private readonly node: HTMLElement,
    private readonly map: CorvaneMap,
    private readonly overview: CorvaneMap,
    private readonly options: { readonly expandFactor: number },
  ) {
    super()
  }

  follow(): void {
    const { node, map, overview } = this
    if (!overview.loaded || this.#following) return
    const mover = new Mover(node)
    this.#following = handles(
      { remove: () => mover.destroy() },
      mover.on('first-move', () => (this.#isHeld = true)),
      mover.on('move-stop', ({ left, top }) => {
        this.#isHeld = false
        this.#moveMap(left - this.#drawnAt.left, top - this.#drawnAt.top)
      }),
      listen(node, 'keydown', (event) => {
        const step = arrowStep(event, 5)
        if (step) this.#moveMap(step.x, step.y)
      }),
      map.on('extent-change', ({ extent }) => this.#synchronize(extent)),
      map.on('pan', ({ extent }) => this.#mark(extent)),
      overview.on('extent-change', () => this.#draw()),
      overview.on('pan', ({ delta }) => this.#draw(delta)),
      overview.on('zoom-start', () => (node.hidden = true)),
      overview.on('zoom-end', () => this.#draw()),
    )
    this.#synchronize(map.extent)
  }

  unfollow(): void {
    this.#following?.remove()
    this.#following = null
    this.#isHeld = false
  }

  /** Fits the overview to its new size, without animation. */
  resize(): void {
    const { overview } = this
    if (!overview.loaded || !this.#focus) return
    const { map } = config.defaults
    const { panDuration, zoomDuration } = map
    Object.assign(map, { panDuration: 0, zoomDuration: 0 })
    overview.resize()
    this.#showAround(this.#focus)
    Object.assign(map, { panDuration, zoomDuration })
    this.#draw()
  }

  #showAround(extent: Extent): void {
    void this.overview.setExtent(extent.expand(this.options.expandFactor), true)
  }

  #synchronize(extent: Extent): void {
    if (this.#leads) return
    this.#mark(extent)
    this.#showAround(extent)
  }

  #mark(extent: Extent): void {
    if (this.#leads) return
    this.#focus = extent
    this.#draw()
  }

  /** Positions the box at its extent. `offset` is how far the moving overview is from its last view, in pixels. */
  #draw(offset = { x: 0, y: 0 }): void {
    const { node, overview } = this
    if (!overview.loaded || !this.#focus || this.#isHeld) return
    const { xmin, ymin, xmax, ymax } = this.#focus
    const start = overview.toScreen({ x: xmin, y: ymax }, true)
    const end = overview.toScreen({ x: xmax, y: ymin }, true)
    const [width, height] = [end.x - start.x, end.y - start.y]
    let left = start.x + offset.x
    // The main map may show another copy of the world than the overview.
    const world = overview._getFrameWidth()
    if (world > 0) left -= Math.round((left + width / 2 - overview.width / 2) / world) * world
    this.#drawnAt = { left: Math.round(left), top: Math.round(start.y + offset.y) }
    for (const [side, pixels] of Object.entries({ ...this.#drawnAt, width, height }))
      node.style.setProperty(side, `${pixels}px`)
    node.hidden = width > overview.width && height > overview.height
  }

  /** Moves the main map after the box was moved by this many pixels of the overview. */
  #moveMap(right: number, down: number): void {
    const { map, overview } = this
    const resolution = overview.getResolution()
    const from = this.#focus!
    this.#focus = from.offset(right * resolution, -down * resolution)
    this.emit('move', { center: this.#focus.getCenter() })
    this.#leads = true
    const arrived = () => {
      this.#leads = false
      // The map may have been sent elsewhere in the meantime, or stopped at the edge of the world.
      if (this.#following) this.#synchronize(map.extent)
    }
    // `panBy` moves the map exactly as far as the box, regardless of panels over the map.
    const [x, y] = [(right * resolution) / from.getWidth(), (down * resolution) / from.getHeight()]
    map.panBy(x, y).then(arrived, arrived)
  }
}
