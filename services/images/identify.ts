import { readSpatialReference } from '../geometry/references'
import { isTrue, readGeometry, readJson } from '../layers/parameters'
import query from '../layers/query'
import type { Box } from '../maps/readMap'
import { projectBox } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import type { RasterRequest } from './handlers'
import type { ImageCall } from './ImageCall'
import readImageSelection, { convertToMercator } from './readImageSelection'
import readRule, { readRules } from './readRule'

interface Item {
  attributes: { OBJECTID: number }
  geometry?: object
}

const noData = 'NoData'

/** The value at a location, the images that show it, and the results of the requested raster functions. */
export default async function identify(call: ImageCall): Promise<object> {
  const { database, service, parameters, name, raster, imagery } = call
  const geometry = readGeometry(parameters.geometry ?? '') as Record<string, unknown>
  const specified = geometry.spatialReference && JSON.stringify(geometry.spatialReference)
  const reference = await readSpatialReference(database, (specified as string) || parameters.sr || '4326')
  const [x, y] = centerOf(geometry)
  const [mercatorX, mercatorY] = await convertToMercator(database, [x, y], reference)
  const size = pixelSizeOf(parameters.pixelSize)
  const [layer] = service.layers
  const selection = await readImageSelection(database, layer, parameters, [mercatorX, mercatorY])
  const items =
    layer && parameters.returnCatalogItems?.toLowerCase() !== 'false'
      ? await itemsAt(call, [mercatorX, mercatorY], selection.items)
      : null

  const point = await projectBox(database, [x, y, x, y], reference.srid, raster.geographic ? 4326 : 3857)
  const halfSize = (size ?? raster.pixelSize) / 2
  const box: Box = point
    ? [point[0] - halfSize, point[1] - halfSize, point[0] + halfSize, point[1] + halfSize]
    : [Number.NaN, Number.NaN, Number.NaN, Number.NaN]
  const frame = { box, geographic: raster.geographic, width: 1, height: 1 }
  const rules = readRules(parameters.renderingRules)
  const rasterRequests: RasterRequest[] = [
    { ...selection, rule: readRule(parameters.renderingRule) },
    ...rules.map((rule) => ({ ...selection, rule })),
    ...(items ?? []).map(({ attributes }) => ({ items: [attributes.OBJECTID] })),
  ]
  const pixelValues = point
    ? await imagery.run('values', name, frame, rasterRequests)
    : rasterRequests.map(() => null)
  const toTexts = (values: typeof pixelValues, separator: string) =>
    values.map((value) => value?.map(textOf).join(separator) ?? noData)
  return {
    objectId: 0,
    name: 'Pixel',
    value: toTexts(pixelValues.slice(0, 1), ', ')[0],
    location: { x, y, spatialReference: reference.json },
    properties: items ? { Values: toTexts(pixelValues.slice(1 + rules.length), ' ') } : null,
    catalogItems: items && {
      objectIdFieldName: 'OBJECTID',
      geometryType: 'corvaneGeometryPolygon',
      spatialReference: { wkid: 102100, latestWkid: 3857 },
      features: items,
    },
    catalogItemVisibilities: items?.map((_, index) => (index ? 0 : 1)) ?? [],
    ...(rules.length && { processedValues: toTexts(pixelValues.slice(1, 1 + rules.length), ', ') }),
  }
}

/** The images at a location, topmost first. */
async function itemsAt(
  { database, service, parameters }: ImageCall,
  [x, y]: number[],
  selectedIds: number[] | undefined,
): Promise<Item[]> {
  const response = (await query(database, service, service.layers[0], {
    geometry: `${x},${y}`,
    inSR: '102100',
    outSR: '102100',
    outFields: '*',
    returnGeometry: String(isTrue(parameters.returnGeometry)),
    orderByFields: 'OBJECTID DESC',
  })) as string
  const { features } = JSON.parse(response) as { features: Item[] }
  if (!selectedIds) return features
  const positionOf = ({ attributes }: Item) => selectedIds.indexOf(attributes.OBJECTID)
  return features.filter((item) => positionOf(item) >= 0).sort((a, b) => positionOf(a) - positionOf(b))
}

/** The point itself, or the center of an area. */
function centerOf(geometry: Record<string, unknown>): [number, number] {
  const { x, y, xmin, ymin, xmax, ymax, rings } = geometry as Record<string, never>
  const points: number[][] = Array.isArray(rings)
    ? (rings as number[][][]).flat()
    : [
        [xmin, ymin],
        [xmax, ymax],
      ]
  const xs = points.map((point) => Number(point?.[0]))
  const ys = points.map((point) => Number(point?.[1]))
  const center: [number, number] =
    x === undefined
      ? [(Math.min(...xs) + Math.max(...xs)) / 2, (Math.min(...ys) + Math.max(...ys)) / 2]
      : [Number(x), Number(y)]
  if (!center.every(Number.isFinite))
    throw new ServiceFault(400, 'The parameter "geometry" is not a location.')
  return center
}

function pixelSizeOf(text: string | undefined): number | undefined {
  if (!text?.trim()) return
  const { x } = text.includes('{')
    ? readJson<{ x?: number }>(text, 'pixelSize')
    : { x: Number(text.split(',')[0]) }
  if (!(Number(x) > 0)) throw new ServiceFault(400, 'The parameter "pixelSize" must contain two sizes.')
  return Number(x)
}

function textOf(value: number): string {
  return String(Math.round(value * 100) / 100)
}
