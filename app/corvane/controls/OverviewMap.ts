import '../css/OverviewMap.css'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import Mover from 'toolkit/Mover'
import config from '../config'
import type Extent from '../geometry/Extent'
import type Layer from '../layers/layer'
import whenLoaded from '../layers/whenLoaded'
import CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import _EventedWidget from './_EventedWidget'
import arrowStep from './arrowStep'
import copyLayer from './overviewMap/copyLayer'

export type Corner = 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right'

export interface OverviewMapOptions {
  map?: CorvaneMap | null
  /** What the overview shows; the lowest layer of the map without it. */
  baseLayer?: Layer | null
  width?: number
  height?: number
  attachTo?: Corner | (string & {})
  /** How many times as wide and high as the map's view the overview's is. */
  expandFactor?: number
  /** Of the box that marks the map's view. */
  color?: string
  opacity?: number
  maximizeButton?: boolean
  visible?: boolean
}

const template = `
<div class="corvaneOverviewMap">
  <div class="ovwContainer" data-attach-point="body" hidden>
    <div class="ovwMap" data-attach-point="mapNode">
      <div class="ovwHighlight" role="application" tabindex="0" title="\${NLS_drag}" aria-label="\${NLS_drag}" data-attach-point="highlight" hidden></div>
    </div>
  </div>
  <div class="ovwButtons" data-attach-point="buttons">
    <button type="button" class="ovwButton ovwController" data-attach-point="controller"></button>
    <button type="button" class="ovwButton ovwMaximizer" data-attach-point="maximizer" hidden></button>
  </div>
</div>`

const corners: Record<string, string> = {
  'top-left': 'ovwTL',
  'bottom-left': 'ovwBL',
  'bottom-right': 'ovwBR',
}

let count = 0

/** A small map of the surroundings, on which a box marks what the main map shows and moves it. */
export default class OverviewMap extends _EventedWidget<object> {
  override readonly declaredClass = 'corvane.controls.OverviewMap'
  readonly id = `corvane_controls_OverviewMap_${count++}`
  map: CorvaneMap | null
  overviewMap: CorvaneMap | null = null
  /** The overview's own copy. */
  baseLayer: Layer | null = null
  width: number
  height: number
  attachTo: string
  expandFactor: number
  maximizeButton: boolean
  visible: boolean

  #source: Layer | null
  #isDetached: boolean
  #startsOpen: boolean
  #isMaximized = false
  #body = this.attached('body')
  #mapNode = this.attached('mapNode')
  #highlight = this.attached('highlight')
  #controller = this.attached('controller')
  #maximizer = this.attached<HTMLButtonElement>('maximizer')
  #following: Handle | null = null
  /** What the box marks. */
  #focus: Extent | null = null
  #drawnAt = { left: 0, top: 0 }
  #isHeld = false
  /** Whether the main map is on its way to where the box was put. */
  #leads = false

  /** In an element of its own the overview fills that, and always shows. */
  constructor(options: OverviewMapOptions = {}, node?: HTMLElement | string | null) {
    const room = typeof node === 'string' ? document.getElementById(node) : node
    const size = { width: room?.clientWidth, height: room?.clientHeight }
    super({ template, texts: jsapi.widgets.overviewMap }, node)
    const { map = null } = options
    this.map = map
    this.#isDetached = this.visible = !!room
    this.#source = options.baseLayer ?? null
    this.#startsOpen = options.visible ?? false
    this.width = options.width || size.width || (map?.width ?? 0) / 4
    this.height = options.height || size.height || (map?.height ?? 0) / 4
    this.attachTo = options.attachTo || 'top-right'
    this.expandFactor = options.expandFactor || 2
    this.maximizeButton = options.maximizeButton ?? false
    this.#mapNode.id = `${this.id}-map`
    const color = options.color || '#000000'
    Object.assign(this.#highlight.style, {
      borderColor: color,
      backgroundColor: color,
      opacity: String(options.opacity || 0.5),
    })
    if (!map) this.#tell('NLS_noMap')
  }

  override startup(): void {
    super.startup()
    const { map } = this
    if (!map) return
    if (!this.domNode.parentElement) this.placeAt(map.container)
    this.#sizeBody(this.width, this.height)
    if (this.#isDetached) {
      this.#body.hidden = false
      this.attached('buttons').hidden = true
    } else this.#showButtons()
    this.listen(this.#highlight, 'keydown', (event) => this.#press(event))
    const begin = () =>
      void this.#copyBase(map).catch((error: Error) =>
        console.error(`${this.declaredClass}: ${error.message}`),
      )
    if (map.loaded) begin()
    else this.own(map.once('load', begin))
    if (this.#startsOpen) this.show()
  }

  show(): void {
    if (this.visible || !this.map || this.destroyed) return
    this.visible = true
    this.#showState()
    this.#open()
  }

  hide(): void {
    if (!this.visible || this.#isDetached) return
    if (this.#isMaximized) this.#toggleSize()
    this.visible = false
    this.#showState()
    this.#unfollow()
  }

  /** Gives the overview another size, around the same place. */
  override resize(box?: { w: number; h: number }): void {
    if (box && box.w > 0 && box.h > 0) this.#sizeBody(box.w, box.h)
  }

  override destroy(): void {
    this.#unfollow()
    this.overviewMap?.destroy()
    this.overviewMap = this.baseLayer = null
    super.destroy()
  }

  #tell(text: 'NLS_noMap' | 'NLS_noLayer' | 'NLS_invalidSR' | 'NLS_invalidType'): void {
    console.error(`${this.declaredClass}: ${jsapi.widgets.overviewMap[text]}`)
  }

  // Its buttons

  #showButtons(): void {
    const [controller, maximizer] = [this.#controller, this.#maximizer]
    this.domNode.classList.add(corners[this.attachTo] ?? 'ovwTR')
    // The one that stays is always in the corner.
    if (this.attachTo.startsWith('bottom')) controller.before(maximizer)
    maximizer.classList.toggle('ovwDisabledButton', !this.maximizeButton)
    maximizer.disabled = !this.maximizeButton
    this.listen(controller, 'click', () => (this.visible ? this.hide() : this.show()))
    this.listen(maximizer, 'click', () => this.#toggleSize())
    this.#showState()
  }

  #showState(): void {
    const { visible } = this
    const isLarge = this.#isMaximized
    const { NLS_hide, NLS_show, NLS_restore, NLS_maximize } = jsapi.widgets.overviewMap
    const [controller, maximizer] = [this.#controller, this.#maximizer]
    this.#body.hidden = maximizer.hidden = !visible
    controller.title = controller.ariaLabel = visible ? NLS_hide : NLS_show
    controller.ariaExpanded = String(visible)
    controller.classList.toggle('ovwHide', visible)
    controller.classList.toggle('ovwShow', !visible)
    maximizer.title = maximizer.ariaLabel = isLarge ? NLS_restore : NLS_maximize
    maximizer.classList.toggle('ovwRestore', isLarge)
    maximizer.classList.toggle('ovwMaximize', !isLarge)
    this.domNode.classList.toggle('ovwMaximized', isLarge)
  }

  #toggleSize(): void {
    this.#isMaximized = !this.#isMaximized
    this.#showState()
    const { width, height } = this.#isMaximized ? this.map! : this
    this.#sizeBody(width, height)
  }

  #sizeBody(width: number, height: number): void {
    Object.assign(this.#body.style, { width: `${width}px`, height: `${height}px` })
    const overview = this.overviewMap
    if (!overview?.loaded || !this.#focus) return
    const { map: durations } = config.defaults
    const { panDuration } = durations
    durations.panDuration = 0
    overview.resize()
    void overview.centerAt(this.#focus.getCenter())
    durations.panDuration = panDuration
    this.#draw()
  }

  // Its map

  async #copyBase(map: CorvaneMap): Promise<void> {
    const first = map.getLayer(map.layerIds[0] ?? '')
    if (!first) return this.#tell('NLS_noLayer')
    const source = await whenLoaded(this.#source ?? first)
    if (this.destroyed) return
    if (!map.spatialReference.equals(source.spatialReference)) return this.#tell('NLS_invalidSR')
    const copy = copyLayer(source)
    if (!copy) return this.#tell('NLS_invalidType')
    this.baseLayer = copy
    this.#open()
    await whenLoaded(copy)
  }

  /** The map is made when it shows for the first time. */
  #open(): void {
    const { map, baseLayer, visible } = this
    if (!map || !baseLayer || !visible) return
    if (this.overviewMap) {
      this.#follow()
      return
    }
    const overview = new CorvaneMap(this.#mapNode, {
      ...{ slider: false, showAttribution: false, showInfoWindowOnClick: false },
      extent: map.extent.expand(this.expandFactor),
      fitExtent: true,
      wrapAround180: map.wrapAround180,
    })
    this.overviewMap = overview
    // It is only looked at; the box is what moves.
    overview.engineMap.getTargetElement()!.inert = true
    overview.disableMapNavigation()
    overview.once('load', () => this.#follow())
    overview.addLayer(baseLayer)
  }

  #follow(): void {
    const { map, overviewMap: overview } = this
    if (!map || !overview?.loaded || !this.visible || this.#following) return
    const mover = new Mover(this.#highlight)
    this.#following = handles(
      { remove: () => mover.destroy() },
      mover.on('first-move', () => (this.#isHeld = true)),
      mover.on('move-stop', ({ left, top }) => {
        this.#isHeld = false
        this.#moveMap(left - this.#drawnAt.left, top - this.#drawnAt.top)
      }),
      map.on('extent-change', ({ extent }) => this.#synchronize(extent)),
      map.on('pan', ({ extent }) => this.#mark(extent)),
      map.on('resize', () => this.#isMaximized && this.#sizeBody(map.width, map.height)),
      overview.on('extent-change', () => this.#draw()),
      overview.on('pan', ({ delta }) => this.#draw(delta)),
      overview.on('zoom-start', () => (this.#highlight.hidden = true)),
      overview.on('zoom-end', () => this.#draw()),
    )
    this.#synchronize(map.extent)
  }

  #unfollow(): void {
    this.#following?.remove()
    this.#following = null
    this.#isHeld = false
  }

  #synchronize(extent: Extent): void {
    if (this.#leads) return
    this.#mark(extent)
    void this.overviewMap!.setExtent(extent.expand(this.expandFactor), true)
  }

  #mark(extent: Extent): void {
    if (this.#leads) return
    this.#focus = extent
    this.#draw()
  }

  /** Puts the box where its extent lies, while the overview is a few pixels from where it last stood. */
  #draw(offset = { x: 0, y: 0 }): void {
    const overview = this.overviewMap
    if (!overview?.loaded || !this.#focus || this.#isHeld) return
    const { xmin, ymin, xmax, ymax } = this.#focus
    const start = overview.toScreen({ x: xmin, y: ymax }, true)
    const end = overview.toScreen({ x: xmax, y: ymin }, true)
    const [width, height] = [end.x - start.x, end.y - start.y]
    let left = start.x + offset.x
    // The map may stand on another copy of the world than the overview.
    const world = overview._getFrameWidth()
    if (world > 0) left -= Math.round((left + width / 2 - overview.width / 2) / world) * world
    this.#drawnAt = { left: Math.round(left), top: Math.round(start.y + offset.y) }
    for (const [side, pixels] of Object.entries({ ...this.#drawnAt, width, height }))
      this.#highlight.style.setProperty(side, `${pixels}px`)
    this.#highlight.hidden = width > overview.width && height > overview.height
  }

  #press(event: KeyboardEvent): void {
    const step = this.#following && arrowStep(event, 5)
    if (step) this.#moveMap(step.x, step.y)
  }

  /** Takes the main map along with the box, which was moved by some of the overview's pixels. */
  #moveMap(right: number, down: number): void {
    const { map, overviewMap: overview } = this
    const resolution = overview!.getResolution()
    const from = this.#focus!
    this.#focus = from.offset(right * resolution, -down * resolution)
    if (this.#isMaximized) this.#toggleSize()
    else void overview!.centerAt(this.#focus.getCenter())
    this.#leads = true
    const arrived = () => {
      this.#leads = false
      // It may have been sent elsewhere on its way, and doesn't go beyond the world's end.
      if (this.#following) this.#synchronize(map!.extent)
    }
    // As far as the box, whatever lies over the map.
    const [x, y] = [(right * resolution) / from.getWidth(), (down * resolution) / from.getHeight()]
    map!.panBy(x, y).then(arrived, arrived)
  }
}
