import '../css/OverviewMap.css'
import type Layer from '../layers/layer'
import whenLoaded from '../layers/whenLoaded'
import CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import _EventedWidget from './_EventedWidget'
import copyLayer from './overviewMap/copyLayer'
import ViewBox from './overviewMap/ViewBox'

export type Corner = 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right'

export interface OverviewMapOptions {
  map?: CorvaneMap | null
  /** The layer that the overview shows. By default, the map's lowest layer. */
  baseLayer?: Layer | null
  width?: number
  height?: number
  attachTo?: Corner | (string & {})
  /** The overview's view is this many times as wide and as high as the map's view. */
  expandFactor?: number
  /** The color and opacity of the box that marks the map's view. */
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

/**
 * A small map of the surroundings that collapses into a corner and grows to the map's size. A `ViewBox` marks the view.
 */
export default class OverviewMap extends _EventedWidget<object> {
  override readonly declaredClass = 'corvane.controls.OverviewMap'
  readonly id = `corvane_controls_OverviewMap_${count++}`
  map: CorvaneMap | null
  overviewMap: CorvaneMap | null = null
  /** The overview's own copy of the layer. */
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
  #viewBox: ViewBox | null = null

  /** If a `node` is given, the overview fills it and is always visible. */
  constructor(options: OverviewMapOptions = {}, node?: HTMLElement | string | null) {
    const container = typeof node === 'string' ? document.getElementById(node) : node
    const size = { width: container?.clientWidth, height: container?.clientHeight }
    super({ template, texts: jsapi.widgets.overviewMap }, node)
    const { map = null } = options
    this.map = map
    this.#isDetached = this.visible = !!container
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
    if (!map) this.#logError('NLS_noMap')
  }

  override startup(): void {
    super.startup()
    const { map } = this
    if (!map) return
    if (!this.domNode.parentElement) this.placeAt(map.container)
    this.#resizeBody(this.width, this.height)
    if (this.#isDetached) {
      this.#body.hidden = false
      this.attached('buttons').hidden = true
    } else this.#addButtons()
    this.own(map.on('resize', () => this.#isMaximized && this.#resizeBody(map.width, map.height)))
    const start = () =>
      void this.#copyBase(map).catch((error: Error) =>
        console.error(`${this.declaredClass}: ${error.message}`),
      )
    if (map.loaded) start()
    else this.own(map.once('load', start))
    if (this.#startsOpen) this.show()
  }

  show(): void {
    if (this.visible || !this.map || this.destroyed) return
    this.visible = true
    this.#updateState()
    this.#openMap()
  }

  hide(): void {
    if (!this.visible || this.#isDetached) return
    if (this.#isMaximized) this.#toggleSize()
    this.visible = false
    this.#updateState()
    this.#viewBox?.unfollow()
  }

  /** Resizes the overview around the same center. */
  override resize(box?: { w: number; h: number }): void {
    if (box && box.w > 0 && box.h > 0) this.#resizeBody(box.w, box.h)
  }

  override destroy(): void {
    this.#viewBox?.unfollow()
    this.overviewMap?.destroy()
    this.overviewMap = this.baseLayer = null
    super.destroy()
  }

  #logError(text: 'NLS_noMap' | 'NLS_noLayer' | 'NLS_invalidSR' | 'NLS_invalidType'): void {
    console.error(`${this.declaredClass}: ${jsapi.widgets.overviewMap[text]}`)
  }

  // Buttons

  #addButtons(): void {
    const [controller, maximizer] = [this.#controller, this.#maximizer]
    this.domNode.classList.add(corners[this.attachTo] ?? 'ovwTR')
    // The controller is always visible, so it is the one in the corner.
    if (this.attachTo.startsWith('bottom')) controller.before(maximizer)
    maximizer.classList.toggle('ovwDisabledButton', !this.maximizeButton)
    maximizer.disabled = !this.maximizeButton
    this.listen(controller, 'click', () => (this.visible ? this.hide() : this.show()))
    this.listen(maximizer, 'click', () => this.#toggleSize())
    this.#updateState()
  }

  #updateState(): void {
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
    this.#updateState()
    const { width, height } = this.#isMaximized ? this.map! : this
    this.#resizeBody(width, height)
  }

  #resizeBody(width: number, height: number): void {
    Object.assign(this.#body.style, { width: `${width}px`, height: `${height}px` })
    this.#viewBox?.resize()
  }

  // Map

  async #copyBase(map: CorvaneMap): Promise<void> {
    const lowestLayer = map.getLayer(map.layerIds[0] ?? '')
    if (!lowestLayer) return this.#logError('NLS_noLayer')
    const source = await whenLoaded(this.#source ?? lowestLayer)
    if (this.destroyed) return
    if (!map.spatialReference.equals(source.spatialReference)) return this.#logError('NLS_invalidSR')
    const copy = copyLayer(source)
    if (!copy) return this.#logError('NLS_invalidType')
    this.baseLayer = copy
    this.#openMap()
    await whenLoaded(copy)
  }

  /** Creates the overview's map when it is first shown. */
  #openMap(): void {
    const { map, baseLayer, visible } = this
    if (!map || !baseLayer || !visible) return
    if (this.#viewBox) {
      this.#viewBox.follow()
      return
    }
    const overview = new CorvaneMap(this.#mapNode, {
      slider: false,
      showAttribution: false,
      showInfoWindowOnClick: false,
      extent: map.extent.expand(this.expandFactor),
      fitExtent: true,
      wrapAround180: map.wrapAround180,
    })
    this.overviewMap = overview
    const box = new ViewBox(this.#highlight, map, overview, this)
    this.#viewBox = box
    box.on('move', ({ center }) => {
      if (this.#isMaximized) this.#toggleSize()
      else void overview.centerAt(center)
    })
    // The overview's map doesn't react to input. Only the box can be moved.
    overview.engineMap.getTargetElement()!.inert = true
    overview.disableMapNavigation()
    overview.once('load', () => this.visible && box.follow())
    overview.addLayer(baseLayer)
  }
}
