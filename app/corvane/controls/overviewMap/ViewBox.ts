import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import Mover from 'toolkit/Mover'
import config from '../../config'
import type Extent from '../../geometry/Extent'
import type Point from '../../geometry/Point'
import type CorvaneMap from '../../map'
import getArrowStep from '../getArrowStep'

/**
 * The box in an overview map that marks what the main map shows. Moving the box moves the main map. "move" then reports
 * the new center for the overview.
 */
export default class ViewBox extends Evented<{ move: { center: Point } }> {
  #listeners: Handle | null = null
  #markedExtent: Extent | null = null
  #position = { left: 0, top: 0 }
  #isDragged = false
  /** Whether the main map is moving to where the user put the box. */
  #isMovingMap = false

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
    if (!overview.loaded || this.#listeners) return
    const mover = new Mover(node)
    this.#listeners = handles(
      { remove: () => mover.destroy() },
      mover.on('first-move', () => (this.#isDragged = true)),
      mover.on('move-stop', ({ left, top }) => {
        this.#isDragged = false
        this.#moveMap(left - this.#position.left, top - this.#position.top)
      }),
      listen(node, 'keydown', (event) => {
        const step = getArrowStep(event, 5)
        if (step) this.#moveMap(step.x, step.y)
      }),
      map.on('extent-change', ({ extent }) => this.#synchronize(extent)),
      map.on('pan', ({ extent }) => this.#setExtent(extent)),
      overview.on('extent-change', () => this.#draw()),
      overview.on('pan', ({ delta }) => this.#draw(delta)),
      overview.on('zoom-start', () => (node.hidden = true)),
      overview.on('zoom-end', () => this.#draw()),
    )
    this.#synchronize(map.extent)
  }

  unfollow(): void {
    this.#listeners?.remove()
    this.#listeners = null
    this.#isDragged = false
  }

  /** Fits the overview to its new size, without animation. */
  resize(): void {
    const { overview } = this
    if (!overview.loaded || !this.#markedExtent) return
    const { map } = config.defaults
    const { panDuration, zoomDuration } = map
    Object.assign(map, { panDuration: 0, zoomDuration: 0 })
    overview.resize()
    this.#showAround(this.#markedExtent)
    Object.assign(map, { panDuration, zoomDuration })
    this.#draw()
  }

  #showAround(extent: Extent): void {
    void this.overview.setExtent(extent.expand(this.options.expandFactor), true)
  }

  #synchronize(extent: Extent): void {
    if (this.#isMovingMap) return
    this.#setExtent(extent)
    this.#showAround(extent)
  }

  #setExtent(extent: Extent): void {
    if (this.#isMovingMap) return
    this.#markedExtent = extent
    this.#draw()
  }

  /** Positions the box at its extent. `offset` is how far the moving overview is from its last view, in pixels. */
  #draw(offset = { x: 0, y: 0 }): void {
    const { node, overview } = this
    if (!overview.loaded || !this.#markedExtent || this.#isDragged) return
    const { xmin, ymin, xmax, ymax } = this.#markedExtent
    const topLeft = overview.toScreen({ x: xmin, y: ymax }, true)
    const bottomRight = overview.toScreen({ x: xmax, y: ymin }, true)
    const [width, height] = [bottomRight.x - topLeft.x, bottomRight.y - topLeft.y]
    let left = topLeft.x + offset.x
    // The main map may show another copy of the world than the overview.
    const worldWidth = overview._getFrameWidth()
    if (worldWidth > 0) left -= Math.round((left + width / 2 - overview.width / 2) / worldWidth) * worldWidth
    this.#position = { left: Math.round(left), top: Math.round(topLeft.y + offset.y) }
    for (const [side, pixels] of Object.entries({ ...this.#position, width, height }))
      node.style.setProperty(side, `${pixels}px`)
    node.hidden = width > overview.width && height > overview.height
  }

  /** Moves the main map after the box was moved by this many pixels of the overview. */
  #moveMap(right: number, down: number): void {
    const { map, overview } = this
    const resolution = overview.getResolution()
    const oldExtent = this.#markedExtent!
    this.#markedExtent = oldExtent.offset(right * resolution, -down * resolution)
    this.emit('move', { center: this.#markedExtent.getCenter() })
    this.#isMovingMap = true
    const finish = () => {
      this.#isMovingMap = false
      // The map may have been sent elsewhere in the meantime, or stopped at the edge of the world.
      if (this.#listeners) this.#synchronize(map.extent)
    }
    // `panBy` moves the map exactly as far as the box, regardless of panels over the map.
    const [x, y] = [(right * resolution) / oldExtent.getWidth(), (down * resolution) / oldExtent.getHeight()]
    map.panBy(x, y).then(finish, finish)
  }
}
