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
import { needsToken, reasonOf } from '../io/ServiceError'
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
type Nothing = object | void

export interface LayerEvents {
  load: { layer: Layer }
  error: { error: Error }
  'update-start': Nothing
  'update-end': { error?: Error }
  'visibility-change': { visible: boolean }
  'opacity-change': { opacity: number }
  'scale-range-change': Nothing
  /** Its server draws other things, or draws them in another way. */
  'drawing-change': Nothing
  'scale-visibility-change': Nothing
  'drawing-error-change': { drawingError: string | null }
  suspend: Nothing
  resume: Nothing
}

export interface LayerOptions {
  id?: string
  visible?: boolean
  opacity?: number
  minScale?: number
  maxScale?: number
  className?: string
  /** Minutes between two readings of its data. */
  refreshInterval?: number
}

/**
 * How a layer is taken apart where it is listed: a service with sublayers, one that draws pictures, a stream, a
 * document or a feed whose features stand in layers of their own; anything else is one layer.
 */
export type LayerKind = 'mapService' | 'image' | 'wms' | 'stream' | 'document' | 'feed' | 'single'

/** Where a layer's data are, and what a print service has to know to draw them as the map does. */
export interface PrintSource {
  address: string
  /** Whether only some print services can draw by this description. */
  isUncommon?: boolean
  description: Partial<PrintedLayer>
}

/**
 * What every layer of the map shares. A layer has two lives: it loads its description once ("load" or
 * "error"), and it is on a map between `_setMap` and `_unsetMap`, which only the map calls.
 */
export default abstract class Layer<Events extends LayerEvents = LayerEvents> extends Evented<Events> {
  abstract readonly declaredClass: string
  id = ''
  url: string | null = null
  /** Texts that a web map or a service gives; widgets show the first that is set. */
  title?: string
  name?: string
  label?: string

  /** "basemap" or "reference" in the map's base map, which a gallery may exchange; none for all other layers. */
  _basemapGalleryLayerType?: string
  /** Whether it is a subject of the map and not its ground, where no web map tells. */
  isOperationalLayer?: boolean

  loaded = false
  loadError: Error | null = null
  visible = true
  opacity = 1
  /** Scale denominators between which the layer is drawn; 0 is no limit. `minScale` is the farther out. */
  minScale = 0
  maxScale = 0
  /** On a map, but neither drawn nor asked for data: hidden, out of scale, or suspended. */
  suspended = true
  visibleAtMapScale = false
  /** Why the map lacks what the layer should show; null while all is well. The layer tries again by itself. */
  drawingError: string | null = null
  /** Whether only a part of it is missing. */
  isIncomplete = false
  spatialReference: SpatialReference | null = null
  fullExtent: Extent | null = null
  initialExtent: Extent | null = null
  /** The levels that the layer's pictures are made for. */
  tileInfo: TileInfo | null = null
  /** The time that its data cover, none for data without time. */
  timeInfo: TimeInfo | null = null
  /** Whether it shows the data of the map's time alone. */
  useMapTime = true
  /** Whom the map names for the layer's data. */
  copyright = ''

  /** Drawn above the image and tile layers, in a stack of its own. */
  readonly isGraphicsLayer: boolean = false
  /** The drawing engine's layer, with an element of its own; made by the subclass. */
  abstract readonly engineLayer: BaseLayer

  // What a kind of layer can, it says itself here: lists, legends, tables and prints ask it.

  readonly kind: LayerKind = 'single'
  /** Whether a table can list its records. */
  readonly hasRecords: boolean = false
  /** Whether it is read from one file, which people may want to have. */
  readonly isFile: boolean = false

  /** Whether a legend can tell what it shows. */
  get hasLegend(): boolean {
    return false
  }

  /** The layers that hold the features of a document or a feed; null for any other layer. */
  get parts(): Layer[] | null {
    return null
  }

  /** None for what only this page can draw. */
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
  /** Who has paused it. */
  #pauses = new Set<object>()
  #retry = new Retry(() => this.suspended || this.drawAgain())
  #clip: Rect | null = null
  /** What is cut off, also while it's out of the page: the layer comes back with it. */
  #clipped = new Set<HTMLElement>()
  #refreshInterval: number
  #refreshing: Handle | null = null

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

  /** Those of all that it is drawn in. */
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

  /** Stops drawing and asking for data until `resume`; of several tools, each ends the pause that it has made. */
  suspend(tool: object = this): void {
    this.#pauses.add(tool)
    this.evaluateSuspension()
  }

  resume(tool: object = this): void {
    this.#pauses.delete(tool)
    this.evaluateSuspension()
  }

  /** Shows only what lies in a box, in the map's pixels; null shows all again. */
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
    for (const node of this.#clipped) node.style.clipPath = this.#clip ? pathAround(this.#clip) : ''
    if (!this.#clip) this.#clipped.clear()
  }

  /** The time whose data the map shows of it; null for data of any time. */
  get _time(): TimeExtent | null {
    return this.useMapTime && this.timeInfo ? (this._map?.timeExtent ?? null) : null
  }

  /** Reads the data again. */
  refresh(): void {}

  /** Minutes between two readings; 0 for none. */
  get refreshInterval(): number {
    return this.#refreshInterval
  }

  set refreshInterval(minutes: number) {
    this.#refreshInterval = Number(minutes) || 0
    this.#refreshing?.remove()
    const isOn = this.url && this.#refreshInterval > 0 && this._map
    this.#refreshing = isOn ? repeat(this.#refreshInterval * 60_000, () => this.refresh()) : null
  }

  /** Asks for what the last try didn't give. */
  protected drawAgain(): void {
    this.refresh()
  }

  /** Tells how a try to draw the view ended, and what is missing if only a part is; a subclass calls it after each. */
  _drew(error?: Error, isWhole = true, missing = jsapi.layers.partOfResult): void {
    this.isIncomplete = !isWhole
    // Who didn't sign in isn't asked again and again.
    if (error && !needsToken(error)) this.#retry.schedule()
    else this.#retry.stop()
    const drawingError = error ? reasonOf(error) : isWhole ? null : missing
    if (drawingError === this.drawingError) return
    this.drawingError = drawingError
    this.onDrawingErrorChange(drawingError)
  }

  /** The layer's graphics under a pixel of the map, the topmost first. */
  _graphicsAt(_pixel: ScreenPoint): Graphic[] {
    return []
  }

  /** Asks the service for what has a pop-up at a place; null where the layer has none. */
  _featuresAt(_place: Point): Promise<Graphic[]>[] | null {
    return null
  }

  /** Called by the map alone. A subclass adds what it needs of the map and calls this first. */
  _setMap(map: CorvaneMap): void {
    this._map = map
    this.engineLayer.setOpacity(this.opacity)
    this.#handles.push(
      map.on('extent-change', (event) => {
        if (event.levelChange) this.evaluateSuspension()
        this.#retry.now()
      }),
    )
    // A layer has its element from its first picture on.
    const dress = () => {
      if (this.#clip) this.#clipNodes()
      if (this._basemapGalleryLayerType === 'reference')
        this.getNode()?.setAttribute('data-reference', 'true')
    }
    map.engineMap.on('postrender', dress)
    this.#handles.push({ remove: () => map.engineMap.un('postrender', dress) })
    this.refreshInterval = this.#refreshInterval
    this.evaluateSuspension()
  }

  _unsetMap(_map: CorvaneMap): void {
    for (const handle of this.#handles.splice(0)) handle.remove()
    this.#refreshing?.remove()
    this._map = null
    this.suspended = true
    this._drew()
  }

  /** Holds a handle until the layer leaves its map. */
  protected follow(handle: Handle): void {
    this.#handles.push(handle)
  }

  /**
   * Reads the layer's description and has `take` write it into the layer. A description that is there already
   * is taken at once. Where `take` has to ask for more, the layer has loaded when that is there, too.
   */
  protected async load<T>(description: T | Promise<T>, take: (description: T) => unknown): Promise<void> {
    try {
      const more = take(description instanceof Promise ? await description : description)
      if (more instanceof Promise) await more
      const { spatialReference } = this
      if (spatialReference && !isLoaded(spatialReference)) await this.#learn(spatialReference)
    } catch (error) {
      // Whoever made the layer has a chance to listen.
      await null
      this.finishLoad(error as Error)
      return
    }
    this.finishLoad()
  }

  /** What a server draws can be shown in a system that nobody can explain, too. */
  async #learn(reference: SpatialReference): Promise<void> {
    await loadSystem(reference).catch((error) =>
      console.warn(`Layer "${this.id || withoutQuery(this.url)}":`, error),
    )
  }

  /** The load's two ends, each of which happens once. */
  protected finishLoad(error?: Error): void {
    if (this.loaded || this.loadError) return
    if (error) {
      this.loadError = error
      this.#tell('error', () => this.onError(error), { error })
      return
    }
    this.loaded = true
    this.evaluateSuspension()
    this.#tell('load', () => this.onLoad(this), { layer: this })
  }

  /** A function that somebody has put in the hook's place keeps nobody else from hearing, the map least of all. */
  #tell(type: 'load' | 'error', call: () => void, record: object): void {
    let isTold = false
    const handle = this.on(type, () => {
      isTold = true
    })
    call()
    handle.remove()
    if (!isTold) this.emit(type, ...([record] as ArgumentsOf<Events[typeof type]>))
  }

  protected evaluateSuspension(): void {
    const map = this._map
    if (!map) return
    const inScale = this.isVisibleAtScale(map.getScale())
    const wasInScale = this.visibleAtMapScale
    this.visibleAtMapScale = inScale
    const suspended = !this.visible || !inScale || this.#pauses.size > 0 || !this.loaded
    this.engineLayer.setVisible(!suspended)
    if (suspended !== this.suspended) {
      this.suspended = suspended
      if (suspended) this.onSuspend()
      else {
        this.onResume()
        if (this.drawingError) this.drawAgain()
      }
    }
    if (inScale !== wasInScale) this.onScaleVisibilityChange()
  }
}

function pathAround({ x, y, width, height }: Rect): string {
  const [right, bottom] = [x + width, y + height]
  return `polygon(${x}px ${y}px, ${right}px ${y}px, ${right}px ${bottom}px, ${x}px ${bottom}px)`
}

let count = 0

/** A class name of its own makes the engine draw a layer into an element of its own. */
export function ownClassName(className?: string): string {
  return `corvane-layer-${++count}${className ? ` ${className}` : ''}`
}
