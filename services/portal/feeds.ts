import { XMLParser } from 'fast-xml-parser'
import type { FastifyInstance } from 'fastify'
import { operation, originOf, parametersOf } from '../Family'
import ServiceFault from '../ServiceFault'
import type { Operation } from './Portal'

type Element = Record<string, unknown>
type Position = [number, number]
type Kind = 'Point' | 'Polyline' | 'Polygon'

const fields = ['title', 'description', 'link', 'author', 'published'] as const

interface Entry {
  kind: Kind
  positions: Position[]
  attributes: Record<(typeof fields)[number], string>
}

/** Turns a GeoRSS feed into a feature collection, since a page can't read feeds of other servers. */
const feeds: Operation = (server, portal) => {
  operation(server, '/rss', async (request) => {
    const { url = '', outSR } = parametersOf(request)
    if (!URL.canParse(url)) throw new ServiceFault(400, 'The "url" of the feed is missing.')
    const { origin, pathname, search } = new URL(url)
    const isOwn = origin === originOf(request)
    // Whoever asks mustn't reach through this server what only this server can reach.
    if (!isOwn && !portal.context.settings.trustedOrigins.includes(origin)) {
      throw new ServiceFault(403, `Feeds of ${origin} are not read here.`)
    }
    const text = isOwn ? await readOwn(server, pathname + search) : await readOther(url)
    return toCollection(text, isMercator(outSR))
  })
}

export default feeds

async function readOwn(server: FastifyInstance, url: string): Promise<string> {
  const { statusCode, payload } = await server.inject({ url })
  if (statusCode !== 200) throw new ServiceFault(400, `The feed answers with the status ${statusCode}.`)
  return payload
}

async function readOther(url: string): Promise<string> {
  const answer = await fetch(url, { redirect: 'error', signal: AbortSignal.timeout(20_000) }).catch(
    () => null,
  )
  if (!answer?.ok) throw new ServiceFault(400, 'The feed can’t be read.')
  return answer.text()
}

export function toCollection(text: string, mercator: boolean) {
  const parser = new XMLParser({ ignoreAttributes: false, parseTagValue: false, removeNSPrefix: true })
  let root: Element
  try {
    root = parser.parse(text, true)
  } catch (error) {
    throw new ServiceFault(400, `The feed is no valid XML: ${(error as Error).message}`)
  }
  const channel = elementsOf((root.rss as Element)?.channel ?? root.feed ?? root.RDF)[0]
  if (!channel) throw new ServiceFault(400, 'This is no feed.')
  const items = elementsOf(channel.item ?? channel.entry ?? (root.RDF as Element)?.item)
  const entries = items.flatMap(entriesOf)
  const positions = entries.flatMap((entry) => entry.positions)
  const project = mercator ? toMercator : (position: Position) => position
  const spatialReference = mercator ? { wkid: 102100, latestWkid: 3857 } : { wkid: 4326 }
  const [xmin, ymin] = project(corner(positions, Math.min))
  const [xmax, ymax] = project(corner(positions, Math.max))
  return {
    name: textOf(channel.title),
    description: textOf(channel.description ?? channel.subtitle),
    snippet: '',
    visibility: 1,
    featureInfos: [],
    lookAtExtent: positions.length ? { xmin, ymin, xmax, ymax, spatialReference } : null,
    author: textOf(channel.author ?? channel.managingEditor),
    copyright: textOf(channel.copyright ?? channel.rights),
    featureCollection: {
      layers: (['Point', 'Polyline', 'Polygon'] as const)
        .map((kind) => ({ kind, found: entries.filter((entry) => entry.kind === kind) }))
        .filter(({ found }) => found.length)
        .map(({ kind, found }) => layerOf(kind, found, project, spatialReference)),
    },
  }
}

function layerOf(
  kind: Kind,
  entries: Entry[],
  project: (position: Position) => Position,
  spatialReference: object,
) {
  const geometryType = `corvaneGeometry${kind}`
  return {
    layerDefinition: {
      name: kind,
      type: 'Feature Layer',
      geometryType,
      objectIdField: 'OBJECTID',
      displayField: 'title',
      fields: [
        { name: 'OBJECTID', type: 'corvaneFieldTypeOID', alias: 'OBJECTID' },
        ...fields.map((name) => ({ name, type: 'corvaneFieldTypeString', alias: name, length: 4000 })),
      ],
      drawingInfo: { renderer: { type: 'simple', label: '', description: '', symbol: symbols[kind] } },
    },
    featureSet: {
      geometryType,
      spatialReference,
      features: entries.map(({ positions, attributes }, index) => ({
        attributes: { OBJECTID: index + 1, ...attributes },
        geometry: { ...geometryOf(kind, positions.map(project)), spatialReference },
      })),
    },
    popupInfo: { title: '{title}', description: '{description}<p>{published}</p>', fieldInfos: [] },
  }
}

function geometryOf(kind: Kind, positions: Position[]) {
  if (kind === 'Point') return { x: positions[0][0], y: positions[0][1] }
  return kind === 'Polyline' ? { paths: [positions] } : { rings: [positions] }
}

/** An entry may name several places in any of the ways that feeds have. */
function entriesOf(item: Element): Entry[] {
  const attributes = {
    title: textOf(item.title),
    description: textOf(item.description ?? item.summary ?? item.content),
    link: textOf(item.link) || textOf(elementsOf(item.link)[0]?.['@_href']),
    author: textOf(item.author ?? item.creator),
    published: textOf(item.pubDate ?? item.published ?? item.updated ?? item.date),
  }
  const where = elementsOf(item.where)
  const line = where.flatMap((place) => elementsOf(place.LineString)).map((shape) => shape.posList)
  const ring = where
    .flatMap((place) => elementsOf(place.Polygon))
    .map((shape) => ((shape.exterior as Element)?.LinearRing as Element)?.posList)
  const points = [
    ...listOf(item.point),
    ...where.flatMap((place) => elementsOf(place.Point)).map((shape) => shape.pos),
    ...(item.lat && item.long ? [`${item.lat} ${item.long}`] : []),
  ]
  const found: [Kind, Position[]][] = [
    ...points.map((text): [Kind, Position[]] => ['Point', positionsOf(text)]),
    ...[...listOf(item.line), ...line].map((text): [Kind, Position[]] => ['Polyline', positionsOf(text)]),
    ...[...listOf(item.polygon), ...ring].map((text): [Kind, Position[]] => ['Polygon', positionsOf(text)]),
    ...listOf(item.box).map((text): [Kind, Position[]] => ['Polygon', boxOf(positionsOf(text))]),
  ]
  return found
    .filter(([, { length }]) => length)
    .map(([kind, positions]) => ({ kind, positions, attributes }))
}

/** Feeds write latitude first. */
function positionsOf(value: unknown): Position[] {
  const numbers = textOf(value)
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number)
  if (numbers.length % 2 || !numbers.every(Number.isFinite)) return []
  return numbers.flatMap((latitude, index) => (index % 2 ? [] : [[numbers[index + 1], latitude] as Position]))
}

function boxOf([from, to]: Position[]): Position[] {
  return to ? [from, [from[0], to[1]], to, [to[0], from[1]], from] : []
}

function listOf(value: unknown): unknown[] {
  return value == null ? [] : [value].flat()
}

function elementsOf(value: unknown): Element[] {
  return listOf(value).filter((part): part is Element => typeof part === 'object')
}

function textOf(value: unknown): string {
  const [first] = listOf(value)
  if (first == null) return ''
  if (typeof first !== 'object') return String(first)
  const element = first as Element
  return textOf(element['#text'] ?? element.name)
}

function corner(positions: Position[], choose: (...values: number[]) => number): Position {
  return positions.reduce(
    ([x, y], position) => [choose(x, position[0]), choose(y, position[1])],
    positions[0] ?? [0, 0],
  )
}

function isMercator(text = ''): boolean {
  return /\b(102100|3857|102113|900913)\b/.test(text)
}

function toMercator([longitude, latitude]: Position): Position {
  const radius = 6378137
  const angle = (Math.max(-89.99, Math.min(89.99, latitude)) * Math.PI) / 180
  return [(longitude * Math.PI * radius) / 180, radius * Math.log(Math.tan(Math.PI / 4 + angle / 2))]
}

const outline = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [255, 255, 255, 255], width: 1.5 }
const symbols: Record<Kind, object> = {
  Point: { type: 'corvaneSMS', style: 'corvaneSMSCircle', color: [214, 89, 18, 255], size: 11, outline },
  Polyline: { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [214, 89, 18, 255], width: 3 },
  Polygon: { type: 'corvaneSFS', style: 'corvaneSFSSolid', color: [214, 89, 18, 90], outline },
}
