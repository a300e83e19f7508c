import './css/map.css'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import Popup from './controls/Popup'
import type Point from './geometry/Point'
import type ScreenPoint from './geometry/ScreenPoint'
import type Graphic from './graphic'
import type InfoWindowBase from './InfoWindowBase'
import GraphicsLayer from './layers/GraphicsLayer'
import type Layer from './layers/layer'
import AttributionLine from './map/AttributionLine'
import LayerStacks from './map/LayerStacks'
import NavigableMap from './map/NavigableMap'
import openPopupsOnClick from './map/openPopupsOnClick'
import type { MapOptions } from './map/options'
import PanArrows from './map/PanArrows'
import { whenProjectable } from './map/reproject'
import type { LevelOfDetail } from './map/Scales'
import UpdateTracker from './map/UpdateTracker'
import ZoomSlider from './map/ZoomSlider'
import type { ItemInfo } from './orlune/utils'
import type { BaseLayerEntry } from './orlune/webMap/WebMap'
import SnappingManager, { type SnappingOptions } from './SnappingManager'
import SpatialReference from './SpatialReference'
import TimeExtent from './TimeExtent'

export type { Delta, ExtentChange, MapEvents, MapPointerEvent } from './map/events'
export type { MapOptions } from './map/options'
export type { LevelOfDetail } from './map/Scales'

/** Milliseconds that other layers wait for the lowest one, which determines the coordinate system and levels. */
const baseLayerTimeout = 5000

/** A time slider, or anything else that controls the map's time. */
export interface TimeSource {
  getCurrentTimeExtent?(): TimeExtent | null
  on(type: 'time-extent-change', listener: (event: unknown) => void): Handle
}

/**
 * A map in an element of the page. It is usable at once. "load" fires when its lowest layer has loaded, which
 * determines the coordinate system and levels.
 */
export default class CorvaneMap extends NavigableMap {
  readonly declaredClass = 'corvane.Map'
  loaded = false
  /** The map's own graphics layer, above all others. */
  readonly graphics: GraphicsLayer
  /** Highlights around features, above everything else. They are printed, but aren't in any list of layers. */
  readonly _highlightLayers = new Set<GraphicsLayer>()
  infoWindow: InfoWindowBase
  /** Whether a click opens a pop-up for what it hits. */
  showInfoWindowOnClick: boolean
  timeExtent: TimeExtent | null = null
  timeSlider: TimeSource | null = null
  destroyed = false
  /** Removing this handle turns off pop-ups on click. */
  readonly popupsOnClick = openPopupsOnClick(this)
  /** The line that credits the sources of the map's data. */
  readonly attribution: AttributionLine | null
  /** Only set while snapping is on. */
  snappingManager: SnappingManager | null = null

  /** Set by the code that creates the map from a web map. */
  declare itemId?: string
  declare itemInfo?: ItemInfo
  declare webMapResponse?: unknown
  /** The basemap that the user has selected instead of the web map's own. */
  selectedBasemap: BaseLayerEntry[] | null = null
  /** Names of the web map's layers that should be visible, but haven't been added. */
  _missingLayers: () => string[] = () => []
  /** The directions that add a stop at each click. */
  activeDirectionsWidget: { mapClickActive: boolean; deactivate(): void } | null = null

  #options: MapOptions
  #stacks = new LayerStacks(this.engineMap)
  #updates = new UpdateTracker(this)
  #slider: ZoomSlider
  #arrows: PanArrows | null = null
  #timeHandle: Handle | null = null
  #loadTimer = 0
  #isInitializing = false

  constructor(container: HTMLElement | string, options: MapOptions = {}) {
    super(container, options)
    this.#options = options
    this.showInfoWindowOnClick = options.showInfoWindowOnClick ?? true
    this.graphics = new GraphicsLayer({ id: `${this.id}_graphics` })
    this.#slider = new ZoomSlider(this)
    if (options.isZoomSlider === false || options.slider === false) this.hideZoomSlider()
    this.attribution = options.showAttribution === false ? null : new AttributionLine(this)
    this.infoWindow = options.infoWindow ?? new Popup()
    this.infoWindow.setMap(this)
  }

  get showAttribution(): boolean {
    return !!this.attribution
  }

  // Layers

  /** IDs of the image and tile layers, from bottom to top. */
  get layerIds(): string[] {
    return this.#stacks.layerIds
  }

  /** IDs of the graphics layers, which are above all others, from bottom to top. */
  get graphicsLayerIds(): string[] {
    return this.#stacks.graphicsLayerIds
  }

  /** All layers, from bottom to top. */
  get layers(): Layer[] {
    return this.#stacks.all
  }

  /** All layers in drawing order. Reference layers, such as place names, come last. */
  get _drawnLayers(): Layer[] {
    return this.#stacks.drawingOrder
  }

  getLayer(id: string): Layer | undefined {
    return id === this.graphics.id ? this.graphics : this.#stacks.get(id)
  }

  /** Whether any layer is still updating. */
  get updating(): boolean {
    return this.#updates.isBusy
  }

  /** Adds a layer on top of its stack, or at an index. It appears once the layer and the map have loaded. */
  addLayer(layer: Layer, index?: number): Layer {
    if (layer.id && this.getLayer(layer.id) === layer) return layer
    this.#stacks.add(
      layer,
      index,
      handles(
        layer.on('load', () => this.#handleLayerLoad(layer)),
        layer.on('error', ({ error }) => layer.loadError && this.#handleLayerError(layer, error)),
        layer.on('suspend', () => this.onLayerSuspend(layer)),
        layer.on('resume', () => this.onLayerResume(layer)),
        this.#updates.track(layer),
      ),
    )
    if (layer.loaded) this.#handleLayerLoad(layer)
    else if (layer.loadError) this.#handleLayerError(layer, layer.loadError)
    return layer
  }

  addLayers(layers: Layer[]): void {
    for (const layer of layers) this.addLayer(layer)
  }

  removeLayer(layer: Layer): void {
    if (!this.#stacks.remove(layer)) return
    if (layer.getMap()) layer._unsetMap(this)
    this.onLayerRemove(layer)
  }

  /** Moves a layer to an index in its stack. 0 is the bottom. */
  reorderLayer(layer: Layer | string, index: number): void {
    const found = typeof layer === 'string' ? this.getLayer(layer) : layer
    const newIndex = found ? this.#stacks.reorder(found, index) : -1
    if (!found || newIndex < 0) return
    this.onLayerReorder(found, newIndex)
    this.onLayersReordered([...(found.isGraphicsLayer ? this.graphicsLayerIds : this.layerIds)])
  }

  /** The name of the basemap that the map was created with. */
  getBasemap(): string | undefined {
    return this.#options.basemap
  }

  #handleLayerLoad(layer: Layer): void {
    if (this.loaded) this.#show(layer)
    else this.#loadWhenReady()
  }

  #handleLayerError(layer: Layer, error: Error): void {
    this.onLayerAddResult(layer, error)
    if (!this.loaded) this.#loadWhenReady()
  }

  #show(layer: Layer): void {
    if (layer.getMap()) return
    this.engineMap.addLayer(layer.engineLayer)
    layer._setMap(this)
    this.onLayerAdd(layer)
    this.onLayerAddResult(layer)
  }

  /** Stops waiting for layers. The map starts with those that have loaded, or else with its options. */
  loadNow(): void {
    if (!this.loaded) this.#load(this.#stacks.all.find((layer) => layer.loaded && !layer.isGraphicsLayer))
  }

  /** Adopts the levels of a basemap that was added after the map had loaded. */
  _adoptLevelsOf(layer: Layer): void {
    const levels = layer.getMap() === this && levelsOf(layer, this.spatialReference)
    if (levels) this.adoptLevels(levels)
  }

  /** The lowest layer that can be read determines the coordinate system and levels. Without one, the options do. */
  #loadWhenReady(): void {
    const bases = this.#stacks.all.filter((layer) => !layer.isGraphicsLayer || layer.url)
    const base = bases.find((layer) => !layer.loadError)
    if (!bases.length) return
    if (!base || base.loaded) {
      this.#load(base)
      return
    }
    // A server that doesn't respond must not delay the other layers for long.
    const fallback = bases.find((layer) => layer.loaded)
    if (fallback)
      this.#loadTimer ||= window.setTimeout(() => this.loaded || this.#load(fallback), baseLayerTimeout)
  }

  #load(base: Layer | undefined): void {
    if (this.#isInitializing) return
    this.#isInitializing = true
    clearTimeout(this.#loadTimer)
    const { spatialReference, lods, firstView, extent } = this.#options
    const reference = SpatialReference.from(
      spatialReference ?? base?.spatialReference ?? extent?.spatialReference ?? 102100,
    )
    const fullExtent = base?.initialExtent ?? base?.fullExtent ?? null
    const targets = [this.#options, firstView].flatMap((view) => [view?.extent, view?.center])
    const references = [...targets, fullExtent].map((target) =>
      Array.isArray(target) ? null : target?.spatialReference,
    )
    const start = () => {
      if (this.destroyed) return
      this.initializeView(reference, lods ?? levelsOf(base, reference), fullExtent)
      this.#finishLoad()
    }
    const ready = whenProjectable([reference, ...references], start)
    // Ignore options in an unknown coordinate system.
    if (ready instanceof Promise)
      ready
        .catch((error) => console.error('The initial view is in an unknown coordinate system.', error))
        .then(() => this.loaded || start())
  }

  #finishLoad(): void {
    this.loaded = true
    this.engineMap.addLayer(this.graphics.engineLayer)
    this.graphics.engineLayer.setZIndex(Number.MAX_SAFE_INTEGER)
    this.graphics._setMap(this)
    this.onLoad(this)
    for (const layer of this.#stacks.all) if (layer.loaded) this.#show(layer)
  }

  protected override graphicAt(pixel: ScreenPoint): Graphic | undefined {
    return this._graphicsAt(pixel)[0]
  }

  protected override getPopupAnchor(): Point | null {
    return this.infoWindow.isShowing ? this.infoWindow.mapCoords : null
  }

  /** All graphics at a pixel, from top to bottom. */
  _graphicsAt(pixel: ScreenPoint): Graphic[] {
    const layers = [this.graphics, ...this.graphicsLayerIds.map((id) => this.getLayer(id)!).reverse()]
    return layers.flatMap((layer) => (layer._isShownAt(pixel) ? layer._graphicsAt(pixel) : []))
  }

  // Info window

  /** Replaces the map's pop-up window. */
  setInfoWindow(infoWindow: InfoWindowBase): void {
    if (infoWindow === this.infoWindow) return
    this.infoWindow.unsetMap(this)
    this.infoWindow = infoWindow
    infoWindow.setMap(this)
  }

  setInfoWindowOnClick(enabled: boolean): void {
    this.showInfoWindowOnClick = enabled
  }

  /** The side of a pixel where a pop-up has more room. */
  getInfoWindowAnchor({ x, y }: { x: number; y: number }): string {
    const { left, top, width, height } = this.visibleBox
    return (y < top + height / 2 ? 'lower' : 'upper') + (x < left + width / 2 ? 'right' : 'left')
  }

  // Snapping

  /** Lets drawing tools snap to nearby features while the user holds the snapping key. */
  enableSnapping(options: SnappingOptions = {}): SnappingManager {
    this.disableSnapping()
    this.snappingManager = new SnappingManager(this, options)
    return this.snappingManager
  }

  disableSnapping(): void {
    this.snappingManager?.destroy()
    this.snappingManager = null
  }

  // Time

  setTimeExtent(timeExtent: TimeExtent | null): void {
    this.timeExtent = timeExtent
    this.onTimeExtentChange(timeExtent)
  }

  /** Lets a slider control the map's time. Null removes it. */
  setTimeSlider(slider: TimeSource | null): void {
    this.#timeHandle?.remove()
    this.timeSlider = slider
    this.#timeHandle =
      slider?.on('time-extent-change', (event) => {
        // The event of a slider is the extent itself, or a record that contains it.
        const extent = event instanceof TimeExtent ? event : (event as { timeExtent?: TimeExtent }).timeExtent
        this.setTimeExtent(extent ?? null)
      }) ?? null
    this.setTimeExtent(slider?.getCurrentTimeExtent?.() ?? null)
  }

  // Controls on the map

  showZoomSlider(): void {
    this.#slider.domNode.hidden = false
  }

  hideZoomSlider(): void {
    this.#slider.domNode.hidden = true
  }

  showPanArrows(): void {
    this.#arrows ??= new PanArrows(this)
  }

  hidePanArrows(): void {
    this.#arrows?.destroy()
    this.#arrows = null
  }

  get isZoomSlider(): boolean {
    return !this.#slider.domNode.hidden
  }

  /** Removes the map from the page, and all layers from the map. */
  destroy(): void {
    if (this.destroyed) return
    this.onBeforeUnload(this)
    this.destroyed = true
    this.#timeHandle?.remove()
    clearTimeout(this.#loadTimer)
    this.disableSnapping()
    this.popupsOnClick.remove()
    this.infoWindow.unsetMap(this)
    this.infoWindow.destroy()
    for (const layer of this.#stacks.all) this.removeLayer(layer)
    if (this.graphics.getMap()) this.graphics._unsetMap(this)
    this.#slider.destroy()
    this.hidePanArrows()
    this.attribution?.destroy()
    this.disposeView()
    this.loaded = false
    this.onUnload(this)
  }
}

function levelsOf(layer: Layer | undefined, reference: SpatialReference): LevelOfDetail[] | undefined {
  return layer?.spatialReference?.equals(reference) ? layer.tileInfo?.lods : undefined
}
