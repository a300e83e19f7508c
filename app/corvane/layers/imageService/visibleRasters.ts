import Extent from '../../geometry/Extent'
import type Geometry from '../../geometry/Geometry'
import Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import Graphic from '../../graphic'
import request from '../../request'
import type TimeExtent from '../../TimeExtent'
import ImageServiceIdentifyParameters from '../../tasks/ImageServiceIdentifyParameters'
import type ImageServiceIdentifyResult from '../../tasks/ImageServiceIdentifyResult'
import ImageServiceIdentifyTask from '../../tasks/ImageServiceIdentifyTask'
import { appendPath } from '../../urlUtils'
import { nameOf } from '../fieldText'
import type ImageServiceLayerMixin from '../ImageServiceLayerMixin'
import PixelBlock from '../PixelBlock'
import RasterFunction from '../RasterFunction'
import { functionField } from './customRasterFields'
import type { AttributeTable } from './description'

export interface RasterQuery {
  geometry: Geometry
  timeExtent?: TimeExtent | null
}

export interface RasterQueryOptions {
  /** Returns names instead of codes. */
  returnDomainValues?: boolean
  /** The prefix for fields from the raster attribute table. Without it, they are left out. */
  rasterAttributeTableFieldPrefix?: string
  /** The parameters that were sent to the service, set by the query. */
  requestParams?: ImageServiceIdentifyParameters
}

/** Receives the rasters that were found. `isDone` is null if the service found nothing. */
export type RasterQueryCallback = (rasters: Graphic[], nothing: null, isDone: true | null) => void

/** A raster that was found, before it gets its pixel values. */
interface FoundRaster {
  graphic: Graphic
  /** The values of the item's bands, separated by spaces. Null for the service as a whole. */
  value: string | null
}

const isNoData = (text: string) => /nodata/i.test(text)
const splitBands = (text: string) => text.replaceAll(' ', '').split(',')

/** Finds the rasters that are visible at a location, as features with their pixel values. */
export default async function queryVisibleRasters(
  layer: ImageServiceLayerMixin,
  query: RasterQuery,
  options: RasterQueryOptions,
  callback?: RasterQueryCallback | null,
  errback?: ((error: Error) => void) | null,
): Promise<Graphic[]> {
  layer._visibleRasters = []
  const analyticRule = analyticRuleOf(layer.renderingRule)
  const parameters = createParameters(layer, query, analyticRule)
  options.requestParams = parameters
  let response: ImageServiceIdentifyResult
  try {
    response = await new ImageServiceIdentifyTask(layer.url).execute(parameters)
  } catch (error) {
    errback?.(error as Error)
    throw error
  }
  const { value, raw, functionValues } = readValues(layer, response, parameters, analyticRule)
  const found = await withFootprints(layer, listRasters(layer, response, value))
  layer._visibleRasters = []
  if (!found) {
    callback?.([], null, null)
    return []
  }
  const table = value ? await loadTable(layer) : []
  const rasters = found.map((entry) => {
    const { graphic } = entry
    graphic.setInfoTemplate(layer.infoTemplate)
    graphic._layer = layer as unknown as Graphic['_layer']
    if (value) {
      Object.assign(graphic.attributes, getPixelAttributes(layer, entry, value, raw), functionValues)
      Object.assign(graphic.attributes, getTableAttributes(layer, entry, value, table, options))
    }
    for (const { name, domain } of options.returnDomainValues ? layer.fields : []) {
      const valueName = nameOf(graphic.attributes[name], domain)
      if (valueName) graphic.attributes[name] = valueName
    }
    return graphic
  })
  layer._visibleRasters = rasters
  callback?.(rasters, null, true)
  return rasters
}

/** A rendering rule without the stretch around it, which only makes values visible. */
function analyticRuleOf(rule: RasterFunction | null): RasterFunction | null {
  if (rule?.functionName?.toLowerCase() !== 'stretch') return rule
  const inner = (rule.functionArguments ?? rule.arguments)?.['Raster']
  return inner instanceof RasterFunction ? analyticRuleOf(inner) : null
}

function createParameters(
  layer: ImageServiceLayerMixin,
  { geometry, timeExtent = null }: RasterQuery,
  analyticRule: RasterFunction | null,
): ImageServiceIdentifyParameters {
  const info = layer._popupInfo
  const mediaFields = new Set((info?.mediaInfos ?? []).flatMap(({ value }) => value.fields ?? []))
  const fieldInfos = info?.fieldInfos?.map((field) => ({
    ...field,
    visible: field.visible || mediaFields.has(field.fieldName),
  }))
  const title = info?.title?.toLowerCase() ?? ''
  const serviceValueField = `${layer._rasterFieldPrefix}ServicePixelValue`.toLowerCase()
  const needsItems = ({ fieldName, visible }: { fieldName: string; visible?: boolean }) => {
    const name = fieldName.toLowerCase()
    return name !== serviceValueField && (visible || title.includes(name))
  }
  const supportsRenderingRules = layer.version >= 10.4
  const isShown = (name: string) =>
    fieldInfos?.some(({ fieldName, visible }) => visible && fieldName === functionField(layer, name))
  const rules = (supportsRenderingRules ? layer.rasterFunctionInfos : [])
    .filter(({ name }) => isShown(name))
    .map(({ name }) => new RasterFunction({ rasterFunction: name }))
  const isIncluded = rules.some(({ functionName }) => functionName === analyticRule?.functionName)
  if (supportsRenderingRules && analyticRule && !isIncluded) rules.push(analyticRule)
  const map = layer.getMap()
  const { extent } = map ?? {}
  return Object.assign(new ImageServiceIdentifyParameters(), {
    geometry,
    timeExtent,
    mosaicRule: layer.mosaicRule ?? null,
    returnGeometry: !!map?.spatialReference.equals(layer.spatialReference),
    returnCatalogItems: !fieldInfos || fieldInfos.some(needsItems),
    renderingRule: supportsRenderingRules ? null : analyticRule,
    renderingRules: rules,
    // Half the size of a screen pixel.
    pixelSize:
      map && extent
        ? new Point(
            extent.getWidth() / (2 * map.width),
            extent.getHeight() / (2 * map.height),
            extent.spatialReference,
          )
        : null,
  })
}

function readValues(
  layer: ImageServiceLayerMixin,
  response: ImageServiceIdentifyResult,
  { renderingRules }: ImageServiceIdentifyParameters,
  analyticRule: RasterFunction | null,
) {
  const raw = response.value ?? ''
  let value = raw
  const functionValues: Record<string, string[]> = {}
  const { processedValues } = response
  const toText = (rule: RasterFunction) => JSON.stringify(rule.toJson())
  if (renderingRules?.length && processedValues?.length === renderingRules.length) {
    for (const [index, rule] of renderingRules.entries()) {
      const text = processedValues[index]!
      if (rule.functionName) functionValues[functionField(layer, rule.functionName)] = splitBands(text)
      if (analyticRule && toText(rule) === toText(analyticRule)) value = text
    }
  }
  return { value, raw, functionValues }
}

/** The rasters in a response, those with values first. Null if there are none. */
function listRasters(
  layer: ImageServiceLayerMixin,
  { catalogItems, properties }: ImageServiceIdentifyResult,
  value: string,
): FoundRaster[] | null {
  const showsNoData = layer._popupInfo?.layerOptions?.showNoDataRecords !== false
  if (isNoData(value) && !showsNoData) return []
  const items = (catalogItems?.features ?? []).map(
    (graphic, index): FoundRaster => ({ graphic, value: String(properties?.Values?.[index] ?? '') }),
  )
  if (items.length) {
    const hasNoData = (item: FoundRaster) => isNoData(item.value!)
    return [...items.filter((item) => !hasNoData(item)), ...(showsNoData ? items.filter(hasNoData) : [])]
  }
  if (!value || isNoData(value)) return null
  const footprint = layer.fullExtent ? Polygon.fromExtent(new Extent(layer.fullExtent.toJson())) : null
  return [{ graphic: new Graphic(footprint, null, { ObjectId: 0 }), value: null }]
}

/** On a map with another coordinate system, requests the footprints again in that system. */
async function withFootprints(
  layer: ImageServiceLayerMixin,
  found: FoundRaster[] | null,
): Promise<FoundRaster[] | null> {
  const reference = layer.getMap()?.spatialReference
  const idField = layer.objectIdField ?? 'OBJECTID'
  const ids = (found ?? []).flatMap(({ graphic, value }) =>
    value == null ? [] : [graphic.attributes[idField]],
  )
  if (!found || !ids.length || !reference || reference.equals(layer.spatialReference)) return found
  try {
    const { features } = await request<{
      features?: { attributes: Record<string, unknown>; geometry: { rings: number[][][] } }[]
    }>({
      url: appendPath(layer.url, 'query'),
      content: {
        f: 'json',
        objectIds: ids.join(),
        returnGeometry: true,
        outFields: idField,
        outSR: JSON.stringify(reference.toJson()),
      },
    })
    if (!features?.length) return null
    for (const { attributes, geometry } of features) {
      const raster = found.find(
        ({ graphic }) => String(graphic.attributes[idField]) === String(attributes[idField]),
      )
      raster?.graphic.setGeometry(new Polygon({ ...geometry, spatialReference: reference.toJson() }))
    }
    return found
  } catch (error) {
    console.error(`The footprints of "${layer.title || layer.name || layer.id}" can't be read.`, error)
    return null
  }
}

function getPixelAttributes(
  layer: ImageServiceLayerMixin,
  { value: itemValue }: FoundRaster,
  value: string,
  raw: string,
): Record<string, unknown> {
  const prefix = layer._rasterFieldPrefix
  const bands = splitBands(value)
  const itemBands = itemValue == null ? bands : itemValue.split(' ')
  const attributes: Record<string, unknown> = {
    [`${prefix}ServicePixelValue`]: bands,
    [`${prefix}ItemPixelValue`]: itemBands,
    ...(raw && { [`${prefix}ServicePixelValue.Raw`]: splitBands(raw) }),
  }
  if (!layer.pixelFilter || itemBands.some((band) => !Number.isFinite(Number(band)))) return attributes
  const numbers = itemBands.map(Number)
  const pixelBlock = new PixelBlock({
    width: 1,
    height: 1,
    pixelType: 'F32',
    pixels: numbers.map((number) => Float32Array.of(number)),
    statistics: numbers.map((number) => ({ minValue: number, maxValue: number, noDataValue: null })),
  })
  const extent = new Extent(0, 0, 0, 0, layer.getMap()?.spatialReference)
  layer.pixelFilter({ pixelBlock, extent })
  if (!layer._isVectorData()) return attributes
  const [magnitude, direction] = pixelBlock.pixels.map((band) => band[0])
  return { ...attributes, [`${prefix}Magnitude`]: magnitude, [`${prefix}Direction`]: direction }
}

async function loadTable(layer: ImageServiceLayerMixin): Promise<AttributeTable['features']> {
  const { renderingRule } = layer
  try {
    if (!layer._thematicLookup || !renderingRule) return await layer._getRasterAttributeTableFeatures()
    return (await layer._getRenderingRuleTable({ renderingRule }))?.features ?? []
  } catch (error) {
    console.warn(`The table of values of "${layer.title || layer.name || layer.id}" can't be read.`, error)
    return []
  }
}

/** The attributes that the raster attribute table has for a pixel's value. */
function getTableAttributes(
  layer: ImageServiceLayerMixin,
  { value: itemValue }: FoundRaster,
  value: string,
  table: AttributeTable['features'],
  { rasterAttributeTableFieldPrefix: prefix }: RasterQueryOptions,
): Record<string, unknown> {
  const usesRuleTable = layer._thematicLookup && layer.renderingRule
  const pixelValue = usesRuleTable || itemValue == null ? value : itemValue.replaceAll(' ', ', ')
  const row = table.find(({ attributes }) => isEqual(attributes['Value'] ?? attributes['VALUE'], pixelValue))
  if (!row || !prefix) return {}
  return Object.fromEntries(Object.entries(row.attributes).map(([name, entry]) => [prefix + name, entry]))
}

/** Whether a value equals a text, also as a number: 5 equals "5.0". */
function isEqual(value: unknown, text: string): boolean {
  return value != null && text !== '' && (String(value) === text || Number(value) === Number(text))
}
