import type BaseLayer from 'ol/layer/Base'
import LayerGroup from 'ol/layer/Group'
import Evented, { type ArgumentsOf } from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import repeat from 'toolkit/repeat'
import type Extent from '../geometry/Extent'
import type Point from '../geometry/Point'
import { isLoaded, load as loadSystem } from '../geometry/projection'
import type Rect from '../geometry/Rect'
import type ScreenPoint from '../geometry/ScreenPoint'
import { isInScale } from '../geometry/scaleUtils'
import type Graphic from '../graphic'
import { describeError, needsToken } from '../io/ServiceError'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import type SpatialReference from '../SpatialReference'
import type TimeExtent from '../TimeExtent'
import type { PrintedLayer } from '../tasks/printing/definition'
import { withoutQuery } from '../urlUtils'
import Retry from './Retry'
import type TileInfo from './TileInfo'
import type TimeInfo from './TimeInfo'

// biome-ignore lint/suspicious/noConfusingVoidType: events without a record
type EmptyEvent = object | void

export interface LayerEvents {
  load: { layer: Layer }
  error: { error: Error }
  'update-start': EmptyEvent
  'update-end': { error?: Error }
  'visibility-change': { visible: boolean }
  'opacity-change': { opacity: number }
  'scale-range-change': EmptyEvent
  /** The server draws other content, or draws it differently. */
  'drawing-change': EmptyEvent
  'scale-visibility-change': EmptyEvent
  'drawing-error-change': { drawingError: string | null }
  suspend: EmptyEvent
  resume: EmptyEvent
}

export interface LayerOptions {
  id?: string
  visible?: boolean
  opacity?: number
  minScale?: number
  maxScale?: number
  className?: string
  /** Minutes between refreshes. */
  refreshInterval?: number
}

/**
 * How lists split up a layer: a service with sublayers, a service that draws images, a stream, or a document or feed
 * with its features in separate layers. Anything else is a single layer.
 */
export type LayerKind = 'mapService' | 'image' | 'wms' | 'stream' | 'document' | 'feed' | 'single'

/** The URL of a layer's data, and what a print service needs to draw it as the map does. */
export interface PrintSource {
  url: string
  /** Whether only some print services support this description. */
  isRarelySupported?: boolean
  description: Partial<PrintedLayer>
}

/**
 * Base of all layers. A layer loads its description once ("load" or "error"). Independently of that, it is on a map
 * between `_setMap` and `_unsetMap`, which only the map calls.
 */
export default abstract class Layer<Events extends LayerEvents = LayerEvents> extends Evented<Events> {
  abstract readonly declaredClass: string
  id = ''
  url: string | null = null
  /** Names from a web map or a service. Widgets show the first one that is set. */
  title?: string
  name?: string
  label?: string

  /** "basemap" or "reference" in the map's basemap, which a gallery can replace; undefined for all other layers. */
  _basemapGalleryLayerType?: string
  /** On a map that was made without a web map: whether this is an operational layer, and not part of the basemap. */
  isOperationalLayer?: boolean

  loaded = false
  loadError: Error | null = null
  visible = true
  opacity = 1
  /** The layer is drawn between these scale denominators; 0 means no limit. `minScale` is the one farther out. */
  minScale = 0
  maxScale = 0
  /** Whether the layer neither draws nor requests data: it is hidden, out of scale, paused, or not on a map. */
  suspended = true
  visibleAtMapScale = false
  /** Why the map doesn't show the layer, or not all of it; null if all is well. The layer tries again by itself. */
  drawingError: string | null = null
  /** Whether only a part of its content is missing. */
  isIncomplete = false
  spatialReference: SpatialReference | null = null
  fullExtent: Extent | null = null
  initialExtent: Extent | null = null
  /** The tile scheme that the layer's images are made for. */
  tileInfo: TileInfo | null = null
  /** The time that its data covers; null if the data has no time. */
  timeInfo: TimeInfo | null = null
  /** Whether to show only data from the map's time. */
  useMapTime = true
  /** The attribution that the map shows for the layer. */
  copyright = ''

  /** Graphics layers are drawn above image and tile layers, in their own stack. */
  readonly isGraphicsLayer: boolean = false
  /** The drawing engine's layer, created by the subclass, with its own element. */
  abstract readonly engineLayer: BaseLayer

  // Each type of layer describes its capabilities here. Lists, legends, tables, and prints rely on this.

  readonly kind: LayerKind = 'single'
  /** Whether a table can list its records. */
  readonly hasRecords: boolean = false
  /** Whether it is read from a single file, which users may want to download. */
  readonly isFile: boolean = false

  get hasLegend(): boolean {
    return false
  }

  /** The layers that hold the features of a document or a feed; null for any other layer. */
  get featureLayers(): Layer[] | null {
    return null
  }

  /** How to print the layer; null if only this page can draw it. */
  _printSource(_showLabels: boolean, _scale: number): PrintSource | null {
    return null
  }

  onLoad = this.hook<[layer: Layer]>('load', 'layer')
  onError = this.hook<[error: Error]>('error', 'error')
  onUpdateStart = this.hook('update-start')
  onUpdateEnd = this.hook<[error?: Error]>('update-end', 'error')
  onVisibilityChange = this.hook<[visible: boolean]>('visibility-change', 'visible')
  onOpacityChange = this.hook<[opacity: number]>('opacity-change', 'opacity')
  onScaleRangeChange = this.hook('scale-range-change')
  onDrawingChange = this.hook('drawing-change')
  onScaleVisibilityChange = this.hook('scale-visibility-change')
  onDrawingErrorChange = this.hook<[drawingError: string | null]>('drawing-error-change', 'drawingError')
  onSuspend = this.hook('suspend')
  onResume = this.hook('resume')

  protected _map: CorvaneMap | null = null
  #handles: Handle[] = []
  #pausingTools = new Set<object>()
  #retry = new Retry(() => this.suspended || this.requestRedraw())
  #clip: Rect | null = null
  /** The clipped elements, including those that the engine has removed from the page and may add again. */
  #clipped = new Set<HTMLElement>()
  #refreshInterval: number
  #refreshTimer: Handle | null = null

  constructor(url: string | null, options: LayerOptions = {}) {
    super()
    this.url = url
    if (options.id) this.id = options.id
    if (options.visible != null) this.visible = options.visible
    if (options.opacity != null) this.opacity = options.opacity
    this.minScale = options.minScale ?? 0
    this.maxScale = options.maxScale ?? 0
    this.#refreshInterval = Number(options.refreshInterval) || 0
  }

  getMap(): CorvaneMap | null {
    return this._map
  }

  /** The element that the layer is drawn in, once it is on a map. */
  getNode(): HTMLElement | null {
    return this.#nodeOf(this.engineLayer)
  }

  /** All elements that the layer is drawn in. */
  _getNodes(): HTMLElement[] {
    const { engineLayer } = this
    const parts = engineLayer instanceof LayerGroup ? engineLayer.getLayers().getArray() : [engineLayer]
    return parts.flatMap((part) => this.#nodeOf(part) ?? [])
  }

  #nodeOf(part: BaseLayer): HTMLElement | null {
    const name = part.getClassName().split(' ')[0]
    return name ? (this._map?.root.querySelector<HTMLElement>(`.${CSS.escape(name)}`) ?? null) : null
  }

  setVisibility(visible: boolean): void {
    if (this.visible === visible) return
    this.visible = visible
    this.evaluateSuspension()
    this.onVisibilityChange(visible)
  }

  show(): void {
    this.setVisibility(true)
  }

  hide(): void {
    this.setVisibility(false)
  }

  setOpacity(opacity: number): void {
    if (this.opacity === opacity) return
    this.opacity = opacity
    this.engineLayer.setOpacity(opacity)
    this.onOpacityChange(opacity)
  }

  setScaleRange(minScale: number, maxScale: number): void {
    this.minScale = minScale
    this.maxScale = maxScale
    this.evaluateSuspension()
    this.onScaleRangeChange()
  }

  setMinScale(scale: number): void {
    this.setScaleRange(scale, this.maxScale)
  }

  isVisibleAtScale(scale: number): boolean {
    return isInScale(scale, this)
  }

  /** Stops drawing and requesting data until `resume`. If several tools call this, each of them has to resume. */
  suspend(tool: object = this): void {
    this.#pausingTools.add(tool)
    this.evaluateSuspension()
  }

  resume(tool: object = this): void {
    this.#pausingTools.delete(tool)
    this.evaluateSuspension()
  }

  /** Clips the layer to a box, in the map's pixels; null shows all of it again. */
  setClip(box: Rect | null): void {
    this.#clip = box
    this.#clipNodes()
  }

  /** Whether a pixel of the map is in the part that is shown. */
  _isShownAt({ x, y }: { x: number; y: number }): boolean {
    const clip = this.#clip
    return !clip || (x >= clip.x && x < clip.x + clip.width && y >= clip.y && y < clip.y + clip.height)
  }

  get clip(): Rect | null {
    return this.#clip
  }

  #clipNodes(): void {
    if (this.#clip) for (const node of this._getNodes()) this.#clipped.add(node)
    for (const node of this.#clipped) node.style.clipPath = this.#clip ? getClipPath(this.#clip) : ''
    if (!this.#clip) this.#clipped.clear()
  }

  /** The time that the layer's data is limited to; null if it isn't. */
  get _time(): TimeExtent | null {
    return this.useMapTime && this.timeInfo ? (this._map?.timeExtent ?? null) : null
  }

  /** Reads the data again. */
  refresh(): void {}

  /** Minutes between refreshes; 0 means none. */
  get refreshInterval(): number {
    return this.#refreshInterval
  }

  set refreshInterval(minutes: number) {
    this.#refreshInterval = Number(minutes) || 0
    this.#refreshTimer?.remove()
    const isOn = this.url && this.#refreshInterval > 0 && this._map
    this.#refreshTimer = isOn ? repeat(this.#refreshInterval * 60_000, () => this.refresh()) : null
  }

  /** Requests again what failed to load. */
  protected requestRedraw(): void {
    this.refresh()
  }

  /** Subclasses call this after each attempt to draw the view, with the error or a text that says what is missing. */
  _setDrawingResult(error?: Error, isComplete = true, missingText = jsapi.layers.partOfResult): void {
    this.isIncomplete = !isComplete
    // Don't keep asking a user who hasn't signed in.
    if (error && !needsToken(error)) this.#retry.schedule()
    else this.#retry.stop()
    const drawingError = error ? describeError(error) : isComplete ? null : missingText
    if (drawingError === this.drawingError) return
    this.drawingError = drawingError
    this.onDrawingErrorChange(drawingError)
  }

  /** The layer's graphics under a pixel of the map, the topmost first. */
  _graphicsAt(_pixel: ScreenPoint): Graphic[] {
    return []
  }

  /** Queries the service for the features at a location; null if the layer has no pop-ups. */
  _featuresAt(_point: Point): Promise<Graphic[]>[] | null {
    return null
  }

  /** Only the map calls this. Subclasses that need more from the map extend it. */
  _setMap(map: CorvaneMap): void {
    this._map = map
    this.engineLayer.setOpacity(this.opacity)
    this.#handles.push(
      map.on('extent-change', (event) => {
        if (event.levelChange) this.evaluateSuspension()
        this.#retry.now()
      }),
    )
    // A layer only has an element once it has been drawn.
    const updateNode = () => {
      if (this.#clip) this.#clipNodes()
      if (this._basemapGalleryLayerType === 'reference')
        this.getNode()?.setAttribute('data-reference', 'true')
    }
    map.engineMap.on('postrender', updateNode)
    this.#handles.push({ remove: () => map.engineMap.un('postrender', updateNode) })
    this.refreshInterval = this.#refreshInterval
    this.evaluateSuspension()
  }

  _unsetMap(_map: CorvaneMap): void {
    for (const handle of this.#handles.splice(0)) handle.remove()
    this.#refreshTimer?.remove()
    this._map = null
    this.suspended = true
    this._setDrawingResult()
  }

  /** Removes a handle when the layer leaves its map. */
  protected addMapHandle(handle: Handle): void {
    this.#handles.push(handle)
  }

  /**
   * Loads the layer's description, and passes it to `apply`: at once if it's already known. If `apply` returns a
   * promise, the layer only counts as loaded when that resolves.
   */
  protected async load<T>(description: T | Promise<T>, apply: (description: T) => unknown): Promise<void> {
    try {
      const result = apply(description instanceof Promise ? await description : description)
      if (result instanceof Promise) await result
      const { spatialReference } = this
      if (spatialReference && !isLoaded(spatialReference)) await this.#loadSpatialReference(spatialReference)
    } catch (error) {
      // Give the code that created the layer a chance to add listeners.
      await null
      this.finishLoad(error as Error)
      return
    }
    this.finishLoad()
  }

  /** Loads the coordinate system. If that fails, the layer can still show images that a server draws. */
  async #loadSpatialReference(reference: SpatialReference): Promise<void> {
    await loadSystem(reference).catch((error) =>
      console.warn(`Layer "${this.id || withoutQuery(this.url)}":`, error),
    )
  }

  /** Ends loading, with or without an error. Only the first call counts. */
  protected finishLoad(error?: Error): void {
    if (this.loaded || this.loadError) return
    if (error) {
      this.loadError = error
      this.#fire('error', () => this.onError(error), { error })
      return
    }
    this.loaded = true
    this.evaluateSuspension()
    this.#fire('load', () => this.onLoad(this), { layer: this })
  }

  /** Fires the event even if someone has replaced the hook: other listeners, above all the map, rely on it. */
  #fire(type: 'load' | 'error', callHook: () => void, event: object): void {
    let hasFired = false
    const handle = this.on(type, () => {
      hasFired = true
    })
    callHook()
    handle.remove()
    if (!hasFired) this.emit(type, ...([event] as ArgumentsOf<Events[typeof type]>))
  }

  protected evaluateSuspension(): void {
    const map = this._map
    if (!map) return
    const inScale = this.isVisibleAtScale(map.getScale())
    const wasInScale = this.visibleAtMapScale
    this.visibleAtMapScale = inScale
    const suspended = !this.visible || !inScale || this.#pausingTools.size > 0 || !this.loaded
    this.engineLayer.setVisible(!suspended)
    if (suspended !== this.suspended) {
      this.suspended = suspended
      if (suspended) this.onSuspend()
      else {
        this.onResume()
        if (this.drawingError) this.requestRedraw()
      }
    }
    if (inScale !== wasInScale) this.onScaleVisibilityChange()
  }
}

function getClipPath({ x, y, width, height }: Rect): string {
  const [right, bottom] = [x + width, y + height]
  return `polygon(${x}px ${y}px, ${right}px ${y}px, ${right}px ${bottom}px, ${x}px ${bottom}px)`
}

let count = 0

/** The engine draws a layer into its own element if it has a unique class name. */
export function createClassName(className?: string): string {
  return `corvane-layer-${++count}${className ? ` ${className}` : ''}`
}
