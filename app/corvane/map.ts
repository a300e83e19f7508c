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
import { whenProjectable } from './map/inReference'
import LayerStacks from './map/LayerStacks'
import NavigableMap from './map/NavigableMap'
import openPopupsOnClick from './map/openPopupsOnClick'
import type { MapOptions } from './map/options'
import PanArrows from './map/PanArrows'
import type { LevelOfDetail } from './map/Scales'
import UpdateWatch from './map/UpdateWatch'
import ZoomSlider from './map/ZoomSlider'
import type { ItemInfo } from './orlune/utils'
import type { BaseLayerEntry } from './orlune/webMap/WebMap'
import SnappingManager, { type SnappingOptions } from './SnappingManager'
import SpatialReference from './SpatialReference'
import TimeExtent from './TimeExtent'

export type { Delta, ExtentChange, MapEvents, MapPointerEvent } from './map/events'
export type { MapOptions } from './map/options'
export type { LevelOfDetail } from './map/Scales'

/** Milliseconds for which the other layers wait for the lowest one to say what the map is like. */
const patience = 5000

/** What the map follows as its time: a time slider. */
export interface TimeSource {
  getCurrentTimeExtent?(): TimeExtent | null
  on(type: 'time-extent-change', listener: (event: unknown) => void): Handle
}

/**
 * One map in one element of the page. It is there at once; "load" tells that its lowest layer was read, and
 * with it the coordinate system and the levels.
 */
export default class CorvaneMap extends NavigableMap {
  readonly declaredClass = 'corvane.Map'
  loaded = false
  /** The map's own layer, above all others. */
  readonly graphics: GraphicsLayer
  /** What stands around something that people look at, above it all; part of the picture, but in no list of layers. */
  readonly _marks = new Set<GraphicsLayer>()
  infoWindow: InfoWindowBase
  /** Whether a click opens the pop-up of what it hits. */
  showInfoWindowOnClick: boolean
  timeExtent: TimeExtent | null = null
  timeSlider: TimeSource | null = null
  destroyed = false
  /** Without it clicks open no pop-ups. */
  readonly popupsOnClick = openPopupsOnClick(this)
  /** The line that names whose data the map shows. */
  readonly attribution: AttributionLine | null
  /** There while snapping is on. */
  snappingManager: SnappingManager | null = null

  /** Set by whoever made the map from a web map. */
  declare itemId?: string
  declare itemInfo?: ItemInfo
  declare webMapResponse?: unknown
  /** What somebody has put in the place of the web map's own base map. */
  chosenBase: BaseLayerEntry[] | null = null
  /** Names of the web map's layers that should show, but aren't there. */
  _missingLayers: () => string[] = () => []
  /** The directions that take clicks for new stops. */
  activeDirectionsWidget: { mapClickActive: boolean; deactivate(): void } | null = null

  #options: MapOptions
  #stacks = new LayerStacks(this.engineMap)
  #updates = new UpdateWatch(this)
  #slider: ZoomSlider
  #arrows: PanArrows | null = null
  #timeHandle: Handle | null = null
  #patience = 0
  #isTakingPlace = false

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

  /** Ids of the image and tile layers, the bottom one first. */
  get layerIds(): string[] {
    return this.#stacks.layerIds
  }

  /** Ids of the graphics layers, which lie above all others, the bottom one first. */
  get graphicsLayerIds(): string[] {
    return this.#stacks.graphicsLayerIds
  }

  /** All of them, the bottom one first. */
  get layers(): Layer[] {
    return this.#stacks.all
  }

  /** The same as they lie upon each other. */
  get _drawnLayers(): Layer[] {
    return this.#stacks.drawn
  }

  getLayer(id: string): Layer | undefined {
    return id === this.graphics.id ? this.graphics : this.#stacks.get(id)
  }

  /** Whether layers are on their way to being drawn. */
  get updating(): boolean {
    return this.#updates.isBusy
  }

  /** Puts a layer on top of its stack, or at an index of it. It shows once both have loaded. */
  addLayer(layer: Layer, index?: number): Layer {
    if (layer.id && this.getLayer(layer.id) === layer) return layer
    this.#stacks.add(
      layer,
      index,
      handles(
        layer.on('load', () => this.#layerLoaded(layer)),
        layer.on('error', ({ error }) => layer.loadError && this.#layerFailed(layer, error)),
        layer.on('suspend', () => this.onLayerSuspend(layer)),
        layer.on('resume', () => this.onLayerResume(layer)),
        this.#updates.follow(layer),
      ),
    )
    if (layer.loaded) this.#layerLoaded(layer)
    else if (layer.loadError) this.#layerFailed(layer, layer.loadError)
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

  /** Moves a layer to an index of its stack, 0 being the bottom. */
  reorderLayer(layer: Layer | string, index: number): void {
    const found = typeof layer === 'string' ? this.getLayer(layer) : layer
    const at = found ? this.#stacks.reorder(found, index) : -1
    if (!found || at < 0) return
    this.onLayerReorder(found, at)
    this.onLayersReordered([...(found.isGraphicsLayer ? this.graphicsLayerIds : this.layerIds)])
  }

  /** The name of the base map that the map was made with. */
  getBasemap(): string | undefined {
    return this.#options.basemap
  }

  #layerLoaded(layer: Layer): void {
    if (this.loaded) this.#show(layer)
    else this.#loadWhenReady()
  }

  #layerFailed(layer: Layer, error: Error): void {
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

  /** Waits for no layer any more: the map takes its place by those that are there, or by its options. */
  loadNow(): void {
    if (!this.loaded) this.#load(this.#stacks.all.find((layer) => layer.loaded && !layer.isGraphicsLayer))
  }

  /** Has the levels of a base map that joined when the map stood already. */
  _takeLevelsOf(layer: Layer): void {
    const levels = layer.getMap() === this && levelsOf(layer, this.spatialReference)
    if (levels) this.takeLevels(levels)
  }

  /** The lowest layer that can be read decides; without any the options do. */
  #loadWhenReady(): void {
    const bases = this.#stacks.all.filter((layer) => !layer.isGraphicsLayer || layer.url)
    const base = bases.find((layer) => !layer.loadError)
    if (!bases.length) return
    if (!base || base.loaded) {
      this.#load(base)
      return
    }
    // A server that doesn't answer can't hold up the rest for long.
    const next = bases.find((layer) => layer.loaded)
    if (next) this.#patience ||= window.setTimeout(() => this.loaded || this.#load(next), patience)
  }

  #load(base: Layer | undefined): void {
    if (this.#isTakingPlace) return
    this.#isTakingPlace = true
    clearTimeout(this.#patience)
    const { spatialReference, lods, firstView, extent } = this.#options
    const reference = SpatialReference.from(
      spatialReference ?? base?.spatialReference ?? extent?.spatialReference ?? 102100,
    )
    const whole = base?.initialExtent ?? base?.fullExtent ?? null
    const places = [this.#options, firstView].flatMap((view) => [view?.extent, view?.center])
    const others = [...places, whole].map((place) => (Array.isArray(place) ? null : place?.spatialReference))
    const start = () => {
      if (this.destroyed) return
      this.takePlace(reference, lods ?? levelsOf(base, reference), whole)
      this.#loaded()
    }
    const done = whenProjectable([reference, ...others], start)
    // An option in a system that nobody knows is passed over.
    if (done instanceof Promise)
      done
        .catch((error) => console.error('The map has no such place.', error))
        .then(() => this.loaded || start())
  }

  #loaded(): void {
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

  protected override pointedAt(): Point | null {
    return this.infoWindow.isShowing ? this.infoWindow.mapCoords : null
  }

  /** All graphics under a pixel, the topmost first. */
  _graphicsAt(pixel: ScreenPoint): Graphic[] {
    const layers = [this.graphics, ...this.graphicsLayerIds.map((id) => this.getLayer(id)!).reverse()]
    return layers.flatMap((layer) => (layer._isShownAt(pixel) ? layer._graphicsAt(pixel) : []))
  }

  // Info window

  /** Makes a pop-up window the map's own in place of the one it has. */
  setInfoWindow(infoWindow: InfoWindowBase): void {
    if (infoWindow === this.infoWindow) return
    this.infoWindow.unsetMap(this)
    this.infoWindow = infoWindow
    infoWindow.setMap(this)
  }

  setInfoWindowOnClick(enabled: boolean): void {
    this.showInfoWindowOnClick = enabled
  }

  /** The side of a pixel on which there is more room. */
  getInfoWindowAnchor({ x, y }: { x: number; y: number }): string {
    const { left, top, width, height } = this.seenBox
    return (y < top + height / 2 ? 'lower' : 'upper') + (x < left + width / 2 ? 'right' : 'left')
  }

  // Snapping

  /** Has toolbars hold the pointer to what lies near it, while the snapping key is held. */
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

  /** From now on the map's time is the slider's; null lets go of it. */
  setTimeSlider(slider: TimeSource | null): void {
    this.#timeHandle?.remove()
    this.timeSlider = slider
    this.#timeHandle =
      slider?.on('time-extent-change', (event) => {
        // Sliders tell the extent itself, or a record with it.
        const told = event instanceof TimeExtent ? event : (event as { timeExtent?: TimeExtent }).timeExtent
        this.setTimeExtent(told ?? null)
      }) ?? null
    this.setTimeExtent(slider?.getCurrentTimeExtent?.() ?? null)
  }

  // What lies over the map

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

  /** Lets go of the page and of all layers. */
  destroy(): void {
    if (this.destroyed) return
    this.onBeforeUnload(this)
    this.destroyed = true
    this.#timeHandle?.remove()
    clearTimeout(this.#patience)
    this.disableSnapping()
    this.popupsOnClick.remove()
    this.infoWindow.unsetMap(this)
    this.infoWindow.destroy()
    for (const layer of this.#stacks.all) this.removeLayer(layer)
    if (this.graphics.getMap()) this.graphics._unsetMap(this)
    this.#slider.destroy()
    this.hidePanArrows()
    this.attribution?.destroy()
    this.leavePlace()
    this.loaded = false
    this.onUnload(this)
  }
}

function levelsOf(layer: Layer | undefined, reference: SpatialReference): LevelOfDetail[] | undefined {
  return layer?.spatialReference?.equals(reference) ? layer.tileInfo?.lods : undefined
}
