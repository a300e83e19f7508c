import { createCanvas, loadImage, type SKRSContext2D } from '@napi-rs/canvas'
import type { FastifyInstance } from 'fastify'
import encode from '../maps/encode'
import type { Box } from '../maps/readMap'
import { runUncancelled } from '../turns/requesters'
import { type Item, placeholderOrigin } from './Items'
import type Portal from './Portal'
import type StylePainter from './thumbnail/StylePainter'

interface LayerRecord {
  id?: string | number
  url?: string
  layerType?: string
  styleUrl?: string
  layerDefinition?: { definitionExpression?: string }
  opacity?: number
  visibility?: boolean
  visibleLayers?: number[]
  layers?: LayerRecord[]
}

interface Data {
  baseMap?: { baseMapLayers?: LayerRecord[] }
  operationalLayers?: LayerRecord[]
  /** An application's web map. */
  map?: { itemId?: string }
}

const width = 200
const height = 133
const earth = 6378137

/** Basemaps look much the same from afar. Here each shows its land and water, borders, and names. */
const coast: Item['extent'] = [
  [7, 28],
  [37, 46.5],
]

/** Cached for each version of an item: changed items are new objects. */
const drawn = new WeakMap<Item, Promise<Buffer>>()

/** Draws a thumbnail for an item that has none, with the services that its map contains. */
export default function drawThumbnail(
  server: FastifyInstance,
  portal: Portal,
  painter: StylePainter,
  item: Item,
): Promise<Buffer> {
  let picture = drawn.get(item)
  if (!picture) {
    // Other users need the image, too, so finish it even if this one disconnects.
    picture = runUncancelled(() => draw(server, portal, painter, item))
    drawn.set(item, picture)
    picture.catch(() => drawn.delete(item))
  }
  return picture
}

async function draw(
  server: FastifyInstance,
  portal: Portal,
  painter: StylePainter,
  item: Item,
): Promise<Buffer> {
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  context.fillStyle = '#dce6ec'
  context.fillRect(0, 0, width, height)
  const [shown, data] = await mapOf(portal, item)
  const bounds = boundsOf(data.operationalLayers?.length || !isWorldwide(shown) ? shown.extent : coast)
  for (const layer of [...(data.baseMap?.baseMapLayers ?? []), ...(data.operationalLayers ?? [])].slice(
    0,
    12,
  )) {
    if (layer.visibility !== false) await drawLayer(server, painter, context, layer, bounds)
  }
  return encode(canvas)
}

function isWorldwide({ extent: [low, high] }: Item): boolean {
  return !low || !high || high[0] - low[0] > 180
}

/** The item itself, or the web map that an application shows. */
async function mapOf(portal: Portal, item: Item): Promise<[Item, Data]> {
  const data = await read(portal, item)
  const shown = data.map?.itemId ? portal.items.find(data.map.itemId) : undefined
  return shown?.access === 'public' ? [shown, await read(portal, shown)] : [item, data]
}

async function read(portal: Portal, item: Item): Promise<Data> {
  const isLayer = item.typeKeywords.includes('Analysis Ready')
  if (item.url) return { operationalLayers: [{ url: isLayer ? `${item.url}/0` : item.url }] }
  try {
    return JSON.parse(String((await portal.items.data(item.id)) ?? '{}'))
  } catch {
    return {}
  }
}

async function drawLayer(
  server: FastifyInstance,
  painter: StylePainter,
  context: SKRSContext2D,
  layer: LayerRecord,
  bounds: number[],
) {
  const styleUrl = layer.url?.endsWith('/VectorTileServer')
    ? `${layer.url}/resources/styles/root.json`
    : layer.styleUrl
  context.globalAlpha = layer.opacity ?? 1
  if (styleUrl?.startsWith(placeholderOrigin))
    return drawVectorTiles(server, painter, context, styleUrl, bounds)
  const [, service, kind, sublayer] =
    /^(.*)\/(Map|Feature|Image)Server(?:\/(\d+))?$/.exec(layer.url ?? '') ?? []
  if (!service?.startsWith(placeholderOrigin) || service.includes('/switch/')) return
  const address = `${service.slice(placeholderOrigin.length)}/${kind === 'Image' ? 'Image' : 'Map'}Server`
  if (layer.layerType === 'OrluneTiledMapServiceLayer') return drawTiles(server, context, address, bounds)
  const visible = sublayer ? [sublayer] : layer.visibleLayers
  const clauses = (sublayer ? [{ ...layer, id: sublayer }] : (layer.layers ?? []))
    .filter(({ layerDefinition }) => layerDefinition?.definitionExpression)
    .map(({ id, layerDefinition }) => [id, layerDefinition!.definitionExpression])
  const parameters = new URLSearchParams({
    f: 'image',
    bbox: bounds.join(','),
    bboxSR: '102100',
    imageSR: '102100',
    size: `${width},${height}`,
    dpi: '48',
    format: 'png32',
    transparent: 'true',
    ...(visible && { layers: `show:${visible.join(',')}` }),
    layerDefs: JSON.stringify(Object.fromEntries(clauses)),
  })
  const operation = kind === 'Image' ? 'exportImage' : 'export'
  await drawPicture(server, context, `${address}/${operation}?${parameters}`, 0, 0, width, height)
}

async function drawVectorTiles(
  server: FastifyInstance,
  painter: StylePainter,
  context: SKRSContext2D,
  styleUrl: string,
  bounds: number[],
) {
  const view = { box: bounds as Box, width, height, dpi: 72 }
  const picture = await painter.draw(styleUrl, view, async (address) => {
    const { rawPayload, statusCode } = await server.inject({ url: address.slice(placeholderOrigin.length) })
    if (statusCode !== 200) throw new Error(`There is nothing at ${address}.`)
    return rawPayload
  })
  context.drawImage(await loadImage(picture), 0, 0)
}

async function drawTiles(
  server: FastifyInstance,
  context: SKRSContext2D,
  address: string,
  [left, bottom, right, top]: number[],
) {
  const world = 2 * Math.PI * earth
  const level = Math.max(0, Math.ceil(Math.log2((world * width) / (right - left) / 256)))
  const size = world / 2 ** level
  const scale = width / (right - left)
  const count = 2 ** level
  const column = (x: number) => Math.floor((x + world / 2) / size)
  const row = (y: number) => Math.floor((world / 2 - y) / size)
  for (let y = Math.max(0, row(top)); y <= Math.min(count - 1, row(bottom)); y++) {
    for (let x = column(left); x <= column(right); x++) {
      const url = `${address}/tile/${level}/${y}/${((x % count) + count) % count}`
      const place = [(x * size - world / 2 - left) * scale, (top - world / 2 + y * size) * scale]
      await drawPicture(server, context, url, place[0], place[1], size * scale, size * scale)
    }
  }
}

async function drawPicture(
  server: FastifyInstance,
  context: SKRSContext2D,
  url: string,
  ...place: [left: number, top: number, width: number, height: number]
) {
  const { rawPayload, headers } = await server.inject({ url })
  if (String(headers['content-type']).startsWith('image/')) {
    context.drawImage(await loadImage(rawPayload), ...place)
  }
}

/** The extent in web Mercator, expanded to the thumbnail's aspect ratio. */
function boundsOf(extent: Item['extent']): number[] {
  const [[west, south], [east, north]] =
    extent.length === 2
      ? extent
      : [
          [-170, -55],
          [170, 75],
        ]
  const x = (longitude: number) => (within(longitude, 360) * Math.PI * earth) / 180
  // The poles would be infinitely far away.
  const y = (latitude: number) =>
    earth * Math.log(Math.tan(Math.PI / 4 + (within(latitude, 85) * Math.PI) / 360))
  const middle = [(x(west) + x(east)) / 2, (y(south) + y(north)) / 2]
  const half = Math.max(x(east) - x(west), ((y(north) - y(south)) * width) / height, 1) / 2
  const tall = (half * height) / width
  return [middle[0] - half, middle[1] - tall, middle[0] + half, middle[1] + tall]
}

function within(degrees: number, limit: number): number {
  return Math.min(limit, Math.max(-limit, degrees))
}
