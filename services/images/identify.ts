import { readReference } from '../geometry/references'
import { isTrue, readGeometry, readJson } from '../layers/parameters'
import query from '../layers/query'
import type { Box } from '../maps/readMap'
import { projectBox } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import type { Wanted } from './answers'
import readChoice, { inMercator } from './catalogue'
import type { ImageCall } from './ImageCall'
import readRule, { readRules } from './readRule'

interface Item {
  attributes: { OBJECTID: number }
  geometry?: object
}

const nothing = 'NoData'

/** The value at a location, the images that show it, and the results of the requested raster functions. */
export default async function identify(call: ImageCall): Promise<object> {
  const { database, service, parameters, name, raster, imagery } = call
  const geometry = readGeometry(parameters.geometry ?? '') as Record<string, unknown>
  const own = geometry.spatialReference && JSON.stringify(geometry.spatialReference)
  const reference = await readReference(database, (own as string) || parameters.sr || '4326')
  const [x, y] = middleOf(geometry)
  const [mercatorX, mercatorY] = await inMercator(database, [x, y], reference)
  const size = pixelSizeOf(parameters.pixelSize)
  const [layer] = service.layers
  const choice = await readChoice(database, layer, parameters, [mercatorX, mercatorY])
  const items =
    layer && parameters.returnCatalogItems?.toLowerCase() !== 'false'
      ? await itemsAt(call, [mercatorX, mercatorY], choice.items)
      : null

  const place = await projectBox(database, [x, y, x, y], reference.srid, raster.geographic ? 4326 : 3857)
  const half = (size ?? raster.pixelSize) / 2
  const box: Box = place
    ? [place[0] - half, place[1] - half, place[0] + half, place[1] + half]
    : [Number.NaN, Number.NaN, Number.NaN, Number.NaN]
  const frame = { box, geographic: raster.geographic, width: 1, height: 1 }
  const rules = readRules(parameters.renderingRules)
  const wanted: Wanted[] = [
    { ...choice, rule: readRule(parameters.renderingRule) },
    ...rules.map((rule) => ({ ...choice, rule })),
    ...(items ?? []).map(({ attributes }) => ({ items: [attributes.OBJECTID] })),
  ]
  const found = place ? await imagery.ask('values', name, frame, wanted) : wanted.map(() => null)
  const texts = (values: typeof found, separator: string) =>
    values.map((value) => value?.map(textOf).join(separator) ?? nothing)
  return {
    objectId: 0,
    name: 'Pixel',
    value: texts(found.slice(0, 1), ', ')[0],
    location: { x, y, spatialReference: reference.json },
    properties: items ? { Values: texts(found.slice(1 + rules.length), ' ') } : null,
    catalogItems: items && {
      objectIdFieldName: 'OBJECTID',
      geometryType: 'corvaneGeometryPolygon',
      spatialReference: { wkid: 102100, latestWkid: 3857 },
      features: items,
    },
    catalogItemVisibilities: items?.map((_, index) => (index ? 0 : 1)) ?? [],
    ...(rules.length && { processedValues: texts(found.slice(1, 1 + rules.length), ', ') }),
  }
}

/** The images at a location, topmost first. */
async function itemsAt(
  { database, service, parameters }: ImageCall,
  [x, y]: number[],
  chosen: number[] | undefined,
): Promise<Item[]> {
  const answer = (await query(database, service, service.layers[0], {
    geometry: `${x},${y}`,
    inSR: '102100',
    outSR: '102100',
    outFields: '*',
    returnGeometry: String(isTrue(parameters.returnGeometry)),
    orderByFields: 'OBJECTID DESC',
  })) as string
  const { features } = JSON.parse(answer) as { features: Item[] }
  if (!chosen) return features
  const placeOf = ({ attributes }: Item) => chosen.indexOf(attributes.OBJECTID)
  return features.filter((item) => placeOf(item) >= 0).sort((a, b) => placeOf(a) - placeOf(b))
}

/** The point itself, or the center of an area. */
function middleOf(geometry: Record<string, unknown>): [number, number] {
  const { x, y, xmin, ymin, xmax, ymax, rings } = geometry as Record<string, never>
  const points: number[][] = Array.isArray(rings)
    ? (rings as number[][][]).flat()
    : [
        [xmin, ymin],
        [xmax, ymax],
      ]
  const across = points.map((point) => Number(point?.[0]))
  const down = points.map((point) => Number(point?.[1]))
  const middle: [number, number] =
    x === undefined
      ? [(Math.min(...across) + Math.max(...across)) / 2, (Math.min(...down) + Math.max(...down)) / 2]
      : [Number(x), Number(y)]
  if (!middle.every(Number.isFinite))
    throw new ServiceFault(400, 'The parameter "geometry" is not a location.')
  return middle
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
