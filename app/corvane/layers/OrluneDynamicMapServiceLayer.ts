import localeOptions from 'toolkit/localeOptions'
import type Extent from '../geometry/Extent'
import type Point from '../geometry/Point'
import type Graphic from '../graphic'
import type InfoTemplate from '../InfoTemplate'
import { withParameters } from '../io/parameters'
import { _getLayersForScale } from '../layerUtils'
import type CorvaneMap from '../map'
import { appendPath } from '../urlUtils'
import DynamicLayerInfo from './DynamicLayerInfo'
import DynamicMapServiceLayer from './DynamicMapServiceLayer'
import querySublayers from './features/querySublayers'
import ImageParameters from './ImageParameters'
import type LayerDrawingOptions from './LayerDrawingOptions'
import type LayerInfo from './LayerInfo'
import { getVisibleLayerIds } from './LayerInfo'
import type LayerTimeOptions from './LayerTimeOptions'
import type { LayerOptions, PrintSource } from './layer'
import type MapImage from './MapImage'
import {
  applyDescription,
  loadDescription,
  type MapService,
  type MapServiceJSON,
  serviceDefaults,
} from './mapService'

export interface DynamicServiceOptions extends LayerOptions {
  resourceInfo?: MapServiceJSON | string | null
  imageParameters?: ImageParameters | null
  /** Whether the layer follows the map's time. */
  useMapTime?: boolean
  /** Whether to request images in JSON form, for servers that only return URLs. */
  useMapImage?: boolean
  disableClientCaching?: boolean
  gdbVersion?: string
  infoTemplates?: InfoTemplates | null
}

/** Pop-ups by sublayer ID. */
export type InfoTemplates = Record<
  number,
  { infoTemplate: InfoTemplate; layerUrl?: string | null; resourceInfo?: unknown }
>

type Definitions = (string | null | undefined)[] | Record<number, string>

/** A map service that draws the requested sublayers as a single image. */
export default class OrluneDynamicMapServiceLayer extends DynamicMapServiceLayer implements MapService {
  readonly declaredClass: string = 'corvane.layers.OrluneDynamicMapServiceLayer'
  override readonly kind = 'mapService'
  declare url: string
  version = serviceDefaults.version
  description = serviceDefaults.description
  capabilities = serviceDefaults.capabilities
  units = serviceDefaults.units
  maxRecordCount = serviceDefaults.maxRecordCount
  layerInfos: LayerInfo[] = []
  resourceInfo: MapServiceJSON | null = null
  supportsDynamicLayers = false
  maxImageWidth = 4096
  maxImageHeight = 4096

  /** IDs of the sublayers that are drawn; [-1] means none. */
  visibleLayers: number[] = []
  layerDefinitions: Definitions | null = null
  layerTimeOptions: (LayerTimeOptions | null | undefined)[] | null = null
  layerDrawingOptions: (LayerDrawingOptions | null | undefined)[] | null = null
  dynamicLayerInfos: DynamicLayerInfo[] | null = null
  infoTemplates: InfoTemplates | null
  gdbVersion: string | null
  disableClientCaching: boolean
  useMapImage: boolean
  imageFormat = 'png32'
  imageTransparency = true
  dpi = 96

  #hasSetLayers = false
  #refreshedAt = 0

  constructor(url: string, options: DynamicServiceOptions = {}) {
    super(url, options)
    const { imageParameters: parameters } = options
    this.useMapTime = options.useMapTime ?? true
    this.useMapImage = options.useMapImage ?? false
    this.disableClientCaching = options.disableClientCaching ?? false
    this.gdbVersion = options.gdbVersion ?? null
    this.infoTemplates = options.infoTemplates ?? null
    if (parameters) {
      this.imageFormat = parameters.format ?? this.imageFormat
      this.imageTransparency = parameters.transparent ?? this.imageTransparency
      this.dpi = parameters.dpi ?? this.dpi
      this.layerDefinitions = parameters.layerDefinitions
      this.layerTimeOptions = parameters.layerTimeOptions
    }
    void this.load(loadDescription(url, options.resourceInfo), (json) => {
      applyDescription(this, json)
      this.supportsDynamicLayers = json.supportsDynamicLayers ?? false
      this.maxImageWidth = json.maxImageWidth ?? this.maxImageWidth
      this.maxImageHeight = json.maxImageHeight ?? this.maxImageHeight
      // Keep sublayers that were set before the description had loaded.
      if (!this.#hasSetLayers) this.visibleLayers = getInitialLayers(this.layerInfos, parameters)
    })
  }

  // Sublayers and how they are drawn. With `doNotRefresh`, changes only appear in the next image.

  setVisibleLayers(ids: number[], doNotRefresh = false): void {
    this.visibleLayers = ids
    this.#hasSetLayers = true
    this.#applyChange(doNotRefresh)
  }

  /** Sets filters by sublayer ID. */
  setLayerDefinitions(definitions: Definitions | null, doNotRefresh = false): void {
    this.layerDefinitions = definitions
    this.#applyChange(doNotRefresh)
  }

  setLayerTimeOptions(options: (LayerTimeOptions | null | undefined)[] | null, doNotRefresh = false): void {
    this.layerTimeOptions = options
    this.#applyChange(doNotRefresh)
  }

  /** Overrides how the server draws sublayers, by sublayer ID. */
  setLayerDrawingOptions(
    options: (LayerDrawingOptions | null | undefined)[] | null,
    doNotRefresh = false,
  ): void {
    this.layerDrawingOptions = options
    this.#applyChange(doNotRefresh)
  }

  /** Sets sublayers with an order and data that the client decides. The first one is on top. */
  setDynamicLayerInfos(infos: DynamicLayerInfo[] | null, doNotRefresh = false): void {
    this.dynamicLayerInfos = infos?.length ? infos : null
    this.visibleLayers = getVisibleLayerIds(this.dynamicLayerInfos ?? this.layerInfos)
    this.#applyChange(doNotRefresh)
  }

  createDynamicLayerInfosFromLayerInfos(): DynamicLayerInfo[] {
    return this.layerInfos.map((info) => new DynamicLayerInfo(info.toJson()))
  }

  /** Pop-ups by sublayer ID. */
  setInfoTemplates(infoTemplates: InfoTemplates | null): void {
    this.infoTemplates = infoTemplates
  }

  /** Sets whether to bypass the browser's cache for every image. */
  setDisableClientCaching(disable: boolean): void {
    this.disableClientCaching = disable
  }

  setUseMapTime(useMapTime: boolean): void {
    this.useMapTime = useMapTime
    this.#applyChange(false)
  }

  // Images

  getImageUrl(extent: Extent, width: number, height: number, callback: (url: string | null) => void): void {
    const content = this.#getRequestParameters(extent, width, height)
    if (!content) {
      callback(null)
      return
    }
    if (!this.useMapImage) {
      callback(withParameters(this.#exportUrl, { ...content, f: 'image' }))
      return
    }
    this.requestMapImage(this.#exportUrl, { ...content, f: 'json' }).then(
      ({ href }) => callback(href),
      (error) => this.onError(error as Error),
    )
  }

  /** Requests a separate image from the server, for a page or a file. */
  exportMapImage(
    parameters: ImageParameters | null = null,
    callback?: (image: MapImage) => void,
  ): Promise<MapImage> {
    const map = this.getMap()
    const defaults = this.#createImageParameters(
      map?.extent ?? this.initialExtent,
      map?.width || 400,
      map?.height || 400,
    )
    const overrides = parameters?.toJson() ?? {}
    const content = {
      ...defaults.toJson(),
      ...this.#encodeDynamicLayers(defaults.layerIds!),
      ...overrides,
      f: 'json',
    }
    return this.requestMapImage(this.#exportUrl, content, callback)
  }

  override get hasLegend(): boolean {
    return true
  }

  override _printSource(showLabels: boolean): PrintSource | null {
    const { dynamicLayerInfos, layerDrawingOptions, layerTimeOptions, gdbVersion } = this
    const definitions = this.layerDefinitions as Record<number, string> | null
    const visibleLayers = this.visibleLayers.filter((id) => id >= 0)
    const ids =
      dynamicLayerInfos?.map(({ id }) => id).filter((id) => visibleLayers.includes(id)) ?? visibleLayers
    const layers = ids.flatMap((id) => {
      const source = dynamicLayerInfos?.find((info) => info.id === id)?.source.toJson()
      const drawingInfo = { ...layerDrawingOptions?.[id]?.toJson(), ...(!showLabels && { showLabels }) }
      const layerDefinition = {
        ...(source && { source }),
        ...(definitions?.[id] && { definitionExpression: definitions[id] }),
        ...(Object.keys(drawingInfo).length && { drawingInfo }),
        ...(layerTimeOptions?.[id] && { layerTimeOptions: layerTimeOptions[id].toJson() }),
      }
      return Object.keys(layerDefinition).length ? { id, layerDefinition } : []
    })
    return {
      url: this.url,
      description: {
        layerType: 'OrluneMapServiceLayer',
        visibleLayers,
        ...(layers.length && { layers }),
        ...(gdbVersion && { gdbVersion }),
      },
    }
  }

  get #exportUrl(): string {
    return appendPath(this.url, 'export')
  }

  /** Also bypasses the browser's cache. */
  override refresh(): void {
    this.#refreshedAt = Date.now()
    super.refresh()
  }

  #getRequestParameters(extent: Extent, width: number, height: number): Record<string, unknown> | null {
    // Images that are too large for the server are requested at a smaller size, and stretched.
    const factor = Math.min(1, this.maxImageWidth / width, this.maxImageHeight / height)
    const parameters = this.#createImageParameters(
      extent,
      Math.round(width * factor),
      Math.round(height * factor),
    )
    const ids = parameters.layerIds!
    if (!ids.length) return null
    parameters.dpi = Math.round(this.dpi * this.pixelRatio * factor)
    // The service writes names, numbers, and dates on its images.
    const { language, timeZone } = localeOptions()
    return {
      ...parameters.toJson(),
      ...this.#encodeDynamicLayers(ids),
      ...(this.gdbVersion && { gdbVersion: this.gdbVersion }),
      locale: language,
      timeZone,
      ...((this.disableClientCaching || this.#refreshedAt) && {
        _ts: this.disableClientCaching ? Date.now() : this.#refreshedAt,
      }),
    }
  }

  #createImageParameters(extent: Extent | null, width: number, height: number): ImageParameters {
    return new ImageParameters({
      bbox: extent,
      width,
      height,
      dpi: this.dpi,
      format: this.imageFormat,
      transparent: this.imageTransparency,
      layerIds: this.visibleLayers.filter((id) => id >= 0),
      layerOption: 'show',
      layerDefinitions: this.layerDefinitions,
      timeExtent: this._time,
      layerTimeOptions: this.layerTimeOptions,
    })
  }

  /** The `dynamicLayers` parameter. It is only needed if the client sets the order, data, or drawing of sublayers. */
  #encodeDynamicLayers(ids: number[]): { dynamicLayers?: string } {
    const { dynamicLayerInfos, layerDrawingOptions } = this
    if (!this.supportsDynamicLayers || (!dynamicLayerInfos && !layerDrawingOptions?.some(Boolean))) return {}
    const infos = dynamicLayerInfos ?? this.createDynamicLayerInfosFromLayerInfos()
    const idsInScale = _getLayersForScale(this.getMap()?.getScale() ?? 0, infos)
    const definitions = this.layerDefinitions as Record<number, string> | null
    const layers = infos
      .filter(({ id, subLayerIds }) => !subLayerIds && ids.includes(id) && idsInScale.includes(id))
      .map(({ id, source }) => ({
        id,
        source: source.toJson(),
        ...(definitions?.[id] && { definitionExpression: definitions[id] }),
        ...(layerDrawingOptions?.[id] && { drawingInfo: layerDrawingOptions[id].toJson() }),
        ...(this.layerTimeOptions?.[id] && { layerTimeOptions: this.layerTimeOptions[id].toJson() }),
      }))
    return { dynamicLayers: JSON.stringify(layers) }
  }

  #applyChange(doNotRefresh: boolean): void {
    if (doNotRefresh) return
    super.refresh()
    this.onDrawingChange()
  }

  /** Queries the features at a location in all visible sublayers that have a pop-up. */
  override _featuresAt(point: Point): Promise<Graphic[]>[] | null {
    return querySublayers(this, point, (id) => this.visibleLayers.includes(id))
  }

  override _setMap(map: CorvaneMap): void {
    super._setMap(map)
    this.addMapHandle(map.on('time-extent-change', () => this.useMapTime && this.timeInfo && super.refresh()))
  }
}

/** The sublayers that the image parameters specify, or else the service's defaults. */
function getInitialLayers(infos: LayerInfo[], parameters: ImageParameters | null | undefined): number[] {
  const defaults = getVisibleLayerIds(infos)
  const ids = parameters?.layerIds
  if (!ids) return defaults
  const leaves = infos.filter((info) => !info.subLayerIds).map(({ id }) => id)
  switch (parameters.layerOption) {
    case 'hide':
      return leaves.filter((id) => !ids.includes(id))
    case 'include':
      return [...new Set([...defaults, ...ids])]
    case 'exclude':
      return defaults.filter((id) => !ids.includes(id))
    default:
      return ids
  }
}
