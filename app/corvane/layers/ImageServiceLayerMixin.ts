import config from '../config'
import type { PopupInfo } from '../controls/popup/PopupInfo'
import type Extent from '../geometry/Extent'
import type Point from '../geometry/Point'
import type Graphic from '../graphic'
import type InfoTemplate from '../InfoTemplate'
import addToken from '../io/addToken'
import { withParameters } from '../io/parameters'
import type CorvaneMap from '../map'
import readDescription from '../readDescription'
import type { CancellablePromise } from '../request'
import request from '../request'
import { encodeTime } from '../tasks/encoding'
import { appendPath, urlToObject, withoutQuery } from '../urlUtils'
import type { DimensionalDefinitionJSON } from './DimensionalDefinition'
import DimensionalDefinition from './DimensionalDefinition'
import DynamicMapServiceLayer from './DynamicMapServiceLayer'
import type Field from './Field'
import type { FieldJSON } from './Field'
import ImageServiceParameters from './ImageServiceParameters'
import getCustomRasterFields, { type RasterField } from './imageService/customRasterFields'
import {
  type AttributeTable,
  applyDescription,
  type Band,
  type ImageServiceJSON,
  type MultidimensionalInfo,
} from './imageService/description'
import viewParameters from './imageService/viewParameters'
import queryVisibleRasters, {
  type RasterQuery,
  type RasterQueryCallback,
  type RasterQueryOptions,
} from './imageService/visibleRasters'
import type { LayerEvents, LayerOptions, PrintSource } from './layer'
import MosaicRule, { type MosaicRuleJSON } from './MosaicRule'
import type { PixelData, PixelFilter } from './pixelFilters/VectorFieldPixelFilter'
import VectorFieldPixelFilter from './pixelFilters/VectorFieldPixelFilter'
import Raster from './Raster'
import RasterFunction, { type RasterFunctionJSON } from './RasterFunction'

/** A web map's settings for an image layer, with the rules as JSON. */
interface StoredParameters {
  format?: string | null
  interpolation?: string | null
  compressionQuality?: number | null
  bandIds?: number[] | null
  mosaicRule?: MosaicRuleJSON | MosaicRule | null
  renderingRule?: RasterFunctionJSON | RasterFunction | null
}

export interface ImageServiceOptions extends LayerOptions, StoredParameters {
  imageServiceParameters?: ImageServiceParameters | null
  infoTemplate?: InfoTemplate | null
  useMapDimensionValue?: boolean
  activeMapDimensions?: unknown
  pixelFilter?: PixelFilter | null
  resourceInfo?: ImageServiceJSON | string | null
  loadCallback?: (layer: ImageServiceLayerMixin) => void
}

interface ImageServiceEvents extends LayerEvents {
  'rendering-change': object
}

/** Parameters for the layer itself, which the service wouldn't understand. */
const clientParameters = [
  ...['displayOnPan', 'drawMode', 'styling', 'id', 'opacity', 'visible', 'resourceInfo'],
  ...['useMapDimensionValue', 'extent'],
]

/** Base of all image service layers: the service's description, its rules, and queries for its values. */
export default abstract class ImageServiceLayerMixin extends DynamicMapServiceLayer<ImageServiceEvents> {
  declare url: string
  override readonly kind = 'image'
  override readonly hasRecords: boolean = true
  version = 0
  description = ''
  capabilities = ''
  /** What can be measured in the service's images; empty if nothing can. */
  mensurationCapabilities = ''
  serviceDataType = ''
  pixelType = ''
  pixelSizeX = 0
  pixelSizeY = 0
  bandCount = 0
  extent: Extent | null = null
  bands: Band[] = []
  fields: Field[] = []
  objectIdField: string | null = null
  hasRasterAttributeTable = false
  hasMultidimensions = false
  rasterFunctionInfos: { name: string; description?: string }[] = []
  maxImageWidth = 4096
  maxImageHeight = 4096
  defaultMosaicRule: MosaicRule | null = null
  defaultRenderingRule: RasterFunction | null = null
  vectorFieldPixelFilter: VectorFieldPixelFilter | null = null

  format: string | null
  interpolation: string | null
  compressionQuality: number | null
  compressionTolerance: number
  bandIds: number[] | null
  mosaicRule: MosaicRule | null
  renderingRule: RasterFunction | null
  infoTemplate: InfoTemplate | null
  pixelFilter: PixelFilter | null
  useMapDimensionValue: boolean
  activeMapDimensions: unknown
  disableClientCaching = false
  /** The pixels on the map, after and before the pixel filter. Only layers that draw pixels in the page set them. */
  pixelData: PixelData | null = null
  originalPixelData: PixelData | null = null
  hasDataChanged = true
  raster: Raster
  /** Sent with every request for an image. */
  _params: Record<string, unknown>
  /** The last result of `queryVisibleRasters`. */
  _visibleRasters: Graphic[] = []
  readonly _rasterFieldPrefix = 'Raster.'
  readonly _renderingRuleFieldSubPrefix = 'ServicePixelValue.'
  /** Whether values are classes, with names in the rendering rule's table. */
  _thematicLookup = false
  _rasterAttributeTableFields: FieldJSON[] = []
  _rasterAttributeTableFeatures: AttributeTable['features'] = []
  /** By the names of the rules' raster functions. */
  _renderingRuleTables: Record<string, AttributeTable> = {}

  onRenderingChange = this.hook('rendering-change')

  /** Services provide legends since version 10.2. */
  override get hasLegend(): boolean {
    return !this.loaded || this.version >= 10.2
  }

  /** For layers that show the service's images. Printing needs an image, too, even if the page requests raw values. */
  override _printSource(_showLabels: boolean): PrintSource | null {
    const { url, format, bandIds, mosaicRule, renderingRule } = this
    const isImageFormat = format && !/^(lerc|bsq|bip)$/i.test(format)
    const description = {
      layerType: 'OrluneImageServiceLayer',
      ...(isImageFormat && { format }),
      ...(bandIds && { bandIds }),
      ...(mosaicRule && { mosaicRule: mosaicRule.toJson() }),
      ...(renderingRule && { renderingRule: renderingRule.toJson() }),
    }
    return { url, description }
  }

  /** Whether to request images in JSON form, for servers that only return URLs. */
  useMapImage = false
  protected readonly exportUrl: string
  #hasOwnScaleRange: boolean
  #multidimensionalInfo: MultidimensionalInfo | null = null
  #defaultDefinition: DimensionalDefinition[] | null = null

  constructor(url: string, options: ImageServiceOptions = {}) {
    super(url, options)
    const parameters = options.imageServiceParameters ?? toParameters(options)
    const { path, query } = urlToObject(url)
    this.exportUrl = `${path.replace(/\/+$/, '')}/exportImage`
    this.raster = new Raster(url)
    this.compressionTolerance = parameters.compressionTolerance || 0.01
    this.format = parameters.format
    this.interpolation = parameters.interpolation
    this.compressionQuality = parameters.compressionQuality
    this.bandIds = parameters.bandIds
    this.mosaicRule = parameters.mosaicRule
    this.renderingRule = parameters.renderingRule
    this.infoTemplate = options.infoTemplate ?? null
    this.pixelFilter = options.pixelFilter ?? null
    this.useMapDimensionValue = !!(options.useMapDimensionValue ?? true)
    this.activeMapDimensions = options.activeMapDimensions
    this.#hasOwnScaleRange = !!(options.minScale || options.maxScale)
    this._params = { ...query, f: 'image', ...parameters.toJson() }
  }

  // The description

  /** Loads the service's description, or uses the given one. Subclasses call this at the end of their constructor. */
  protected loadDescription({ loadCallback, resourceInfo }: ImageServiceOptions): void {
    const { url } = this
    if (loadCallback) this.once('load', () => loadCallback(this))
    const description = resourceInfo
      ? ((typeof resourceInfo === 'string' ? JSON.parse(resourceInfo) : resourceInfo) as ImageServiceJSON)
      : readDescription<ImageServiceJSON>(url)
    void this.load(description, (json) => this.#applyDescription(json))
  }

  #applyDescription(json: ImageServiceJSON): void | Promise<void> {
    if (!json?.extent) throw new Error(`There is no image service at ${withoutQuery(this.url)}.`)
    applyDescription(this, json)
    if (!this.#hasOwnScaleRange) {
      this.minScale = json.minScale ?? 0
      this.maxScale = json.maxScale ?? 0
    }
    this._setDefaultRenderingRule(true)
    if (this.version > 10 && this.hasRasterAttributeTable)
      this.getRasterAttributeTable().then(
        (table) => this.#storeTable(table),
        (error) => this.#warnMissing('table of values', error),
      )
    if (this._isVectorData() && !this.pixelFilter) this.#addVectorFilter()
    if (this._isScientificData() && !this.mosaicRule?.multidimensionalDefinition.length)
      return this._setDefaultMultidimensionalDefinition(true)
  }

  #addVectorFilter(): void {
    const isDataUV = this.serviceDataType.endsWith('Vector-UV')
    const filter = (this.vectorFieldPixelFilter = new VectorFieldPixelFilter({ isDataUV }))
    this.pixelFilter = filter.computeMagnitudeAndDirection
    this.getKeyProperties().then(
      ({ FlowDirection, InputUnit }) => {
        filter.flowRepresentation = (FlowDirection as string) ?? null
        filter.setUnits(filter.inputUnit ?? (InputUnit as string) ?? null, filter.outputUnit)
        // Arrows that were drawn before the direction was known point the wrong way.
        if (filter.isFlowFrom) this.requestRedraw()
        this.onDrawingChange()
      },
      // The layer can be drawn without these properties.
      () => undefined,
    )
  }

  /** Stores the pixels that were read, and returns them after the pixel filter. */
  protected applyPixelFilter(data: PixelData): PixelData {
    const { pixelFilter } = this
    const { pixelBlock } = data
    this.originalPixelData = this.pixelData = data
    if (!pixelBlock || !pixelFilter) return data
    // Filters modify the block that they get.
    const copy = Object.assign(pixelBlock.clone(), { pixelType: pixelBlock.pixelType })
    const filtered = (this.pixelData = { ...data, pixelBlock: copy })
    pixelFilter(filtered)
    return filtered
  }

  /** Only warns, because the layer can be shown without it. */
  #warnMissing(resource: string, error: unknown): void {
    console.warn(
      `The ${resource} of "${this.title || this.name || withoutQuery(this.url)}" can't be read.`,
      error,
    )
  }

  #storeTable({ features, fields }: Partial<AttributeTable>): void {
    if (features?.length) this._rasterAttributeTableFeatures = structuredClone(features)
    if (fields?.length) this._rasterAttributeTableFields = structuredClone(fields)
  }

  _isVectorData(): boolean {
    return /Vector-(UV|MagDir)$/.test(this.serviceDataType)
  }

  /** Whether there are values for several times, depths, or the like. */
  _isScientificData(): boolean {
    return this.version >= 10.3 && this.hasMultidimensions
  }

  // Rules. With `doNotRefresh`, changes only appear in the next image.

  setRenderingRule(rule: RasterFunction | null, doNotRefresh = false): void {
    this.renderingRule = rule
    this.#setParameter('renderingRule', rule && JSON.stringify(rule.toJson()))
    this.onRenderingChange()
    this.#applyChange(doNotRefresh)
  }

  setMosaicRule(rule: MosaicRule | null, doNotRefresh = false): void {
    this.mosaicRule = rule
    this.#setParameter('mosaicRule', rule && JSON.stringify(rule.toJson()))
    this.#applyChange(doNotRefresh)
  }

  setImageFormat(format: string | null, doNotRefresh = false): void {
    this.format = format
    this.#setParameter('format', format)
    this.#applyChange(doNotRefresh)
  }

  setInfoTemplate(infoTemplate: InfoTemplate | null): void {
    this.infoTemplate = infoTemplate
  }

  /** Sets whether to bypass the browser's cache for every image. */
  setDisableClientCaching(disable: boolean): void {
    this.disableClientCaching = disable
  }

  #setParameter(name: string, value: unknown): void {
    if (value == null) delete this._params[name]
    else this._params[name] = value
  }

  #applyChange(doNotRefresh: boolean): void {
    if (doNotRefresh) return
    this.requestRedraw()
    this.onDrawingChange()
  }

  _setDefaultRenderingRule(doNotRefresh = false): void {
    if (this.renderingRule) return
    const [first] = this.rasterFunctionInfos
    const isVectorLayer = (this.declaredClass as string) === 'corvane.layers.OrluneImageServiceVectorLayer'
    if (isVectorLayer && this.version > 10.3)
      this.defaultRenderingRule = new RasterFunction({
        rasterFunction: 'Resample',
        rasterFunctionArguments: {
          ResamplingType: this.serviceDataType.endsWith('Vector-UV') ? 7 : 10,
          InputCellSize: { x: this.pixelSizeX, y: this.pixelSizeY },
        },
      })
    else if (!isVectorLayer && first && first.name.toLowerCase() !== 'none')
      this.defaultRenderingRule = new RasterFunction({ rasterFunction: first.name })
    if (this.defaultRenderingRule) this.setRenderingRule(this.defaultRenderingRule, doNotRefresh)
  }

  async getDefaultMultidimensionalDefinition(): Promise<DimensionalDefinition[]> {
    if (this.#defaultDefinition) return this.#defaultDefinition
    const { variables } = await this.getMultidimensionalInfo()
    return (this.#defaultDefinition = (variables[0]?.dimensions ?? []).map(
      ({ name, hasRanges = false, values = [], extent = [] }) =>
        new DimensionalDefinition({
          variableName: '',
          dimensionName: name,
          isSlice: !hasRanges,
          values: [hasRanges ? values[0]! : extent[0]!],
        } satisfies DimensionalDefinitionJSON),
    ))
  }

  async _setDefaultMultidimensionalDefinition(doNotRefresh = false): Promise<void> {
    let definition: DimensionalDefinition[]
    try {
      definition = await this.getDefaultMultidimensionalDefinition()
    } catch (error) {
      // Without a definition, the service decides what to show.
      this.#warnMissing('list of dimensions', error)
      return
    }
    if (!definition.length) return
    const rule = new MosaicRule(this.mosaicRule ?? this.defaultMosaicRule)
    rule.multidimensionalDefinition = definition
    this.setMosaicRule(rule, doNotRefresh)
  }

  // The parameters of a view

  /** Writes a view into the layer's parameters, or into the given ones. */
  _prepareGetImageParameters(
    extent: Extent,
    width: number,
    height: number,
    parameters: Record<string, unknown> = this._params,
  ): Record<string, unknown> {
    delete parameters['_ts']
    delete parameters['compressionTolerance']
    Object.assign(parameters, viewParameters(extent, width, height, this.disableClientCaching))
    if (/^lerc$/i.test(this.format ?? '')) parameters['compressionTolerance'] = this.compressionTolerance
    return parameters
  }

  /** A copy without the layer's own parameters. If it has a time, the mosaic rule's time is left out. */
  _cleanupRequestParams(parameters: Record<string, unknown>): Record<string, unknown> {
    const copy = { ...parameters }
    if (copy['time'] && copy['mosaicRule']) {
      const rule = JSON.parse(copy['mosaicRule'] as string) as MosaicRuleJSON
      const others = rule.multidimensionalDefinition?.filter(
        ({ dimensionName }) => dimensionName !== 'StdTime',
      )
      if (others) rule.multidimensionalDefinition = others
      copy['mosaicRule'] = JSON.stringify(rule)
    }
    for (const name of clientParameters) delete copy[name]
    return copy
  }

  /** The request parameters for a view, with a size that the service allows. */
  protected getRequestParameters(extent: Extent, width: number, height: number): Record<string, unknown> {
    // Images that are too large for the service are requested at a smaller size, and stretched.
    const factor = Math.min(1, this.maxImageWidth / width, this.maxImageHeight / height)
    const size = [width, height].map((side) => Math.max(1, Math.round(side * factor))) as [number, number]
    const { _time: time } = this
    const parameters = this._prepareGetImageParameters(extent, ...size)
    return this._cleanupRequestParams({ ...parameters, ...(time && { time: encodeTime(time) }) })
  }

  getImageUrl(
    extent: Extent,
    width: number,
    height: number,
    callback: (url: string | null) => void,
    parameters: Record<string, unknown> = {},
  ): void {
    const content = { ...this.getRequestParameters(extent, width, height), ...parameters }
    const url = addToken(withParameters(this.exportUrl, { ...content, f: 'image' }))
    if (!this.useMapImage && url.length <= config.defaults.io.postLength) {
      callback(url)
      return
    }
    this.requestMapImage(this.exportUrl, { ...content, f: 'json' }).then(
      ({ href }) => callback(addToken(href)),
      (error) => this.onError(error as Error),
    )
  }

  override _setMap(map: CorvaneMap): void {
    super._setMap(map)
    this.addMapHandle(
      map.on('time-extent-change', () => this.useMapTime && this.timeInfo && this.requestRedraw()),
    )
  }

  // Information from the service

  getKeyProperties(): CancellablePromise<Record<string, unknown>> {
    if (!(this.version > 10)) return rejectWith('Layer does not have key properties')
    return this.#requestResource('keyProperties')
  }

  getRasterAttributeTable({
    renderingRule,
  }: {
    renderingRule?: RasterFunction
  } = {}): CancellablePromise<Partial<AttributeTable>> {
    if (!(this.version > 10 && (this.hasRasterAttributeTable || renderingRule)))
      return rejectWith('Layer does not support raster attribute table')
    return this.#requestResource(
      'rasterAttributeTable',
      renderingRule && { renderingRule: JSON.stringify(renderingRule.toJson()) },
    )
  }

  /** The attribute table for a raster function's result, if there is one. */
  async _getRenderingRuleTable({
    renderingRule,
  }: {
    renderingRule?: RasterFunction | null
  } = {}): Promise<AttributeTable | undefined> {
    if (!renderingRule) throw new Error('Rendering rule is not specified')
    const name = renderingRule.functionName ?? ''
    const cached = this._renderingRuleTables[name]
    if (cached) return cached
    const { features, fields } = await this.getRasterAttributeTable({ renderingRule })
    if (!features?.length || !fields?.length) return undefined
    return (this._renderingRuleTables[name] = structuredClone({ features, fields }))
  }

  async _getRasterAttributeTableFeatures(): Promise<AttributeTable['features']> {
    const isLoaded = this._rasterAttributeTableFeatures.length > 0
    if (!isLoaded && this.version > 10 && this.hasRasterAttributeTable)
      this.#storeTable(await this.getRasterAttributeTable())
    return this._rasterAttributeTableFeatures
  }

  async getMultidimensionalInfo(): Promise<MultidimensionalInfo> {
    if (!this._isScientificData()) throw new Error('Layer does not support multidimensional info')
    if (this.#multidimensionalInfo) return this.#multidimensionalInfo
    const { multidimensionalInfo } = await this.#requestResource<{
      multidimensionalInfo: MultidimensionalInfo
    }>('multiDimensionalInfo')
    return (this.#multidimensionalInfo = multidimensionalInfo)
  }

  #requestResource<T>(resource: string, content: object = {}): CancellablePromise<T> {
    return request<T>({ url: appendPath(this.url, resource), content: { f: 'json', ...content } })
  }

  // Pop-ups

  getCustomRasterFields(options?: { rasterAttributeTableFieldPrefix?: string }): RasterField[] {
    return getCustomRasterFields(this, options)
  }

  queryVisibleRasters(
    query: RasterQuery,
    options?: RasterQueryOptions | null,
    callback?: RasterQueryCallback | null,
    errback?: ((error: Error) => void) | null,
  ): Promise<Graphic[]> {
    const result = queryVisibleRasters(this, query, options ?? {}, callback, errback)
    // A caller that passed an errback has already handled the failure.
    if (errback) result.catch(() => undefined)
    return result
  }

  get _popupInfo(): PopupInfo | null {
    return (this.infoTemplate as { info?: PopupInfo } | null)?.info ?? null
  }

  override _featuresAt(point: Point): Promise<Graphic[]>[] | null {
    if (!this.infoTemplate) return null
    const { _time: timeExtent } = this
    const rasterAttributeTableFieldPrefix = this._rasterFieldPrefix
    return [this.queryVisibleRasters({ geometry: point, timeExtent }, { rasterAttributeTableFieldPrefix })]
  }
}

function rejectWith(message: string): CancellablePromise<never> {
  return Object.assign(Promise.reject(new Error(message)), { cancel: () => undefined })
}

function toParameters(options: StoredParameters): ImageServiceParameters {
  const { format, interpolation, compressionQuality, bandIds, mosaicRule, renderingRule } = options
  return new ImageServiceParameters({
    format: format ?? null,
    interpolation: interpolation ?? null,
    compressionQuality: compressionQuality ?? null,
    bandIds: bandIds ?? null,
    mosaicRule: mosaicRule ? new MosaicRule(mosaicRule) : null,
    renderingRule: renderingRule ? new RasterFunction(renderingRule) : null,
  })
}
