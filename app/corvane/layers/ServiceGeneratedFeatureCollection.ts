import LayerGroup from 'ol/layer/Group'
import PopupTemplate from '../controls/PopupTemplate'
import type { PopupInfo } from '../controls/popup/PopupInfo'
import Extent from '../geometry/Extent'
import type { ExtentJSON } from '../geometry/Geometry'
import type { GeometryTypeName } from '../geometry/jsonUtils'
import { geographicToWebMercator, webMercatorToGeographic } from '../geometry/webMercatorUtils'
import type Graphic from '../graphic'
import type InfoTemplate from '../InfoTemplate'
import type CorvaneMap from '../map'
import SimpleRenderer from '../renderers/SimpleRenderer'
import type { CancellablePromise } from '../request'
import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import { fromJson as symbolFromJson } from '../symbols/jsonUtils'
import type { SymbolJSON } from '../symbols/MapSymbol'
import FeatureLayer from './FeatureLayer'
import type { FeatureCollectionJSON } from './features/description'
import getFeatureLayerName from './getFeatureLayerName'
import Layer, { type LayerEvents, type LayerOptions } from './layer'

export interface GeneratedOptions extends LayerOptions {
  pointSymbol?: SymbolJSON
  polylineSymbol?: SymbolJSON
  polygonSymbol?: SymbolJSON
  /** The coordinate system that the service should use; longitude and latitude by default. */
  outSpatialReference?: SpatialReferenceJSON
  outSR?: SpatialReferenceJSON
  /** Replaces the pop-ups from the service. */
  infoTemplate?: InfoTemplate | null
  [option: string]: unknown
}

/** What a service returns for a file that the page doesn't read itself. */
export interface GeneratedCollection {
  name?: string
  description?: string
  snippet?: string
  visibility?: boolean | number
  featureInfos?: object[]
  lookAtExtent?: ExtentJSON | null
  author?: string
  copyright?: string
  featureCollection?: { layers?: (FeatureCollectionJSON & { popupInfo?: PopupInfo | null })[] }
}

interface GeneratedEvents extends LayerEvents {
  refresh: object
}

const symbolOptions = {
  corvaneGeometryPoint: 'pointSymbol',
  corvaneGeometryPolyline: 'polylineSymbol',
  corvaneGeometryPolygon: 'polygonSymbol',
} as const

/** Features that a service has read from a file. They are on the map in feature layers, one for each geometry type. */
export default class ServiceGeneratedFeatureCollection extends Layer<GeneratedEvents> {
  readonly declaredClass: string = 'corvane.layers._ServiceGeneratedFeatureCollection'
  declare url: string
  override readonly engineLayer = new LayerGroup()
  description = ''
  snippet = ''
  defaultVisibility = true
  featureInfos: object[] = []
  /** The features of the last layer of each geometry type: points, lines, and polygons. */
  items: Graphic[] = []
  protected outSpatialReference: SpatialReference
  onRefresh = this.hook('refresh')

  #options: GeneratedOptions
  #layers: FeatureLayer[] = []
  #request: CancellablePromise<GeneratedCollection> | null = null
  /** Whether its feature layers are on the map. They aren't if their coordinates can't be converted. */
  #isOnMap = false

  constructor(url: string, options: GeneratedOptions = {}) {
    super(url, options)
    this.#options = { ...options }
    this.outSpatialReference = new SpatialReference(options.outSpatialReference ?? options.outSR ?? 4326)
    this.on('visibility-change', ({ visible }) => this.#updateLayers((layer) => layer.setVisibility(visible)))
  }

  /** Requests the collection from a service. */
  protected parse(): CancellablePromise<GeneratedCollection> | undefined {
    console.error('parse function has not been implemented')
    return undefined
  }

  override get featureLayers(): FeatureLayer[] {
    return this.#layers
  }

  getFeatureLayers(): FeatureLayer[] {
    return [...this.#layers]
  }

  override refresh(): void {
    if (this.loaded && this._map && this.visible && !this.#request) void this.read()
  }

  override setScaleRange(minScale: number, maxScale: number): void {
    super.setScaleRange(minScale, maxScale)
    Object.assign(this.#options, { minScale, maxScale })
    for (const layer of this.#layers) layer.setScaleRange(minScale, maxScale)
  }

  override setOpacity(opacity: number): void {
    if (this.opacity === opacity) return
    this.#options.opacity = opacity
    for (const layer of this.#layers) layer.setOpacity(opacity)
    super.setOpacity(opacity)
  }

  /** Reads the collection. The old features stay until the new ones have loaded. */
  protected async read(): Promise<void> {
    this.onUpdateStart()
    const request = (this.#request = this.parse() ?? null)
    try {
      const response = await request
      this.#request = null
      if (!response) throw new Error('')
      this.#applyCollection(response)
    } catch (error) {
      this.#request = null
      const { name, message } = error as Error
      if (name === 'AbortError') {
        this.onUpdateEnd()
        return
      }
      const failure = new Error(`Unable to load resource: ${this.url} ${message || ''}`)
      this.onUpdateEnd(failure)
      if (this.loaded) this.onError(failure)
      else this.finishLoad(failure)
    }
  }

  #applyCollection(collection: GeneratedCollection): void {
    const isFirst = !this.loaded
    const firstIndex = this.#firstIndex
    this.#removeFromMap()
    this.name = collection.name ?? this.name
    this.description = collection.description ?? ''
    this.snippet = collection.snippet ?? ''
    this.defaultVisibility = collection.visibility === undefined || !!collection.visibility
    this.featureInfos = collection.featureInfos ?? []
    this.initialExtent = this.fullExtent = collection.lookAtExtent
      ? new Extent(collection.lookAtExtent)
      : null
    this.copyright = collection.author || collection.copyright || ''
    // The service's default applies only to the first load, and only if the options don't specify the visibility.
    if (isFirst && this.#options.visible === undefined) this.visible = this.defaultVisibility
    this.#layers = (collection.featureCollection?.layers ?? []).flatMap((entry, index) =>
      entry.featureSet?.features?.length ? [this.#makeLayer(entry, index)] : [],
    )
    const lastLayers = (Object.keys(symbolOptions) as GeometryTypeName[]).flatMap(
      (kind) => this.#layers.filter((layer) => layer.geometryType === kind).at(-1) ?? [],
    )
    for (const layer of lastLayers) {
      const symbol = this.#options[symbolOptions[layer.geometryType as keyof typeof symbolOptions]]
      if (symbol) layer.setRenderer(new SimpleRenderer(symbolFromJson(symbol)!))
    }
    this.items = lastLayers.flatMap(({ graphics }) => graphics)
    this.onUpdateEnd()
    if (isFirst) {
      this.finishLoad()
      return
    }
    this.#addToMap(firstIndex)
    this.onRefresh()
  }

  #makeLayer({ popupInfo, ...entry }: NonNullable<GeneratedLayer>, index: number): FeatureLayer {
    const { id, infoTemplate = popupInfo ? new PopupTemplate(popupInfo) : null } = this.#options
    const title = this.title || this.name
    const overrides = {
      // Services name each layer only after its geometry type.
      ...(title && { name: getFeatureLayerName(title, entry.layerDefinition?.geometryType) }),
      copyrightText: this.copyright,
      capabilities: 'Query,Data',
    }
    entry.layerDefinition = { ...entry.layerDefinition, ...overrides }
    return new FeatureLayer(entry, {
      outFields: ['*'],
      ...this.#options,
      infoTemplate,
      visible: this.visible,
      id: id ? `${id}_${index}` : undefined,
    })
  }

  override _setMap(map: CorvaneMap): void {
    super._setMap(map)
    this.#addToMap()
  }

  override _unsetMap(map: CorvaneMap): void {
    this.#request?.cancel()
    this.#removeFromMap()
    super._unsetMap(map)
  }

  /** The index of the lowest of its layers on the map, if any. */
  get #firstIndex(): number | undefined {
    const ids = this.#layers.map(({ id }) => id)
    const index = this._map?.graphicsLayerIds.findIndex((id) => ids.includes(id)) ?? -1
    return index < 0 ? undefined : index
  }

  #addToMap(firstIndex?: number): void {
    const map = this._map
    if (!map || this.#isOnMap) return
    this.onUpdateStart()
    const convert = this.#getConverter(map.spatialReference)
    if (convert) {
      this.#isOnMap = true
      for (const [index, layer] of this.#layers.entries()) {
        for (const graphic of layer.graphics)
          if (graphic.geometry) graphic.setGeometry(convert(graphic.geometry))
        map.addLayer(layer, firstIndex === undefined ? firstIndex : firstIndex + index)
      }
    }
    this.onUpdateEnd()
  }

  #removeFromMap(): void {
    if (!this.#isOnMap) return
    this.#isOnMap = false
    for (const layer of this.#layers) this._map?.removeLayer(layer)
  }

  /** A function that converts shapes to the map's coordinate system; null if the page can't convert them. */
  #getConverter(
    to: SpatialReference,
  ): ((geometry: NonNullable<Graphic['geometry']>) => typeof geometry) | null {
    const from = this.outSpatialReference
    if (!to.wkid && !to.wkt) {
      console.error('_setMap - map has invalid spatial reference')
      return null
    }
    if (to.equals(from)) return (geometry) => geometry
    // If the layer was on another map before, its shapes may already be converted.
    if (to.isWebMercator() && from.wkid === 4326)
      return (geometry) =>
        geometry.spatialReference.isWebMercator() ? geometry : geographicToWebMercator(geometry)
    if (to.wkid === 4326 && from.isWebMercator())
      return (geometry) =>
        geometry.spatialReference.wkid === 4326 ? geometry : webMercatorToGeographic(geometry)
    console.error(
      '_setMap - unsupported workflow. Spatial reference of the map and layer do not match, and the conversion cannot be done on the client.',
    )
    return null
  }

  #updateLayers(update: (layer: FeatureLayer) => void): void {
    this.onUpdateStart()
    for (const layer of this.#layers) update(layer)
    this.onUpdateEnd()
  }
}

type GeneratedLayer = NonNullable<NonNullable<GeneratedCollection['featureCollection']>['layers']>[number]
