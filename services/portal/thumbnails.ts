import { createCanvas, loadImage, type SKRSContext2D } from '@napi-rs/canvas'
import type { FastifyInstance } from 'fastify'
import encode from '../maps/encode'
import type { Box } from '../maps/readMap'
import { runUncanceled } from '../turns/requesters'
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

interface ItemData {
  baseMap?: { baseMapLayers?: LayerRecord[] }
  operationalLayers?: LayerRecord[]
  /** An application's web map. */
  map?: { itemId?: string }
}

const width = 200
const height = 133
const earthRadius = 6378137

/** On a world map, all basemaps look alike. In this area, each shows its land and water, borders, and names. */
const basemapExtent: Item['extent'] = [
  [7, 28],
  [37, 46.5],
]

/** Cached for each version of an item: changed items are new objects. */
const cache = new WeakMap<Item, Promise<Buffer>>()

/** Draws a thumbnail for an item that has none, with the services that its map contains. */
export default function drawThumbnail(
  server: FastifyInstance,
  portal: Portal,
  painter: StylePainter,
  item: Item,
): Promise<Buffer> {
  let image = cache.get(item)
  if (!image) {
    // Other users need the image, too, so finish it even if this one disconnects.
    image = runUncanceled(() => draw(server, portal, painter, item))
    cache.set(item, image)
    image.catch(() => cache.delete(item))
  }
  return image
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
  const [map, data] = await mapOf(portal, item)
  const bounds = boundsOf(data.operationalLayers?.length || !isWorldwide(map) ? map.extent : basemapExtent)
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
async function mapOf(portal: Portal, item: Item): Promise<[Item, ItemData]> {
  const data = await readItemData(portal, item)
  const map = data.map?.itemId ? portal.items.find(data.map.itemId) : undefined
  return map?.access === 'public' ? [map, await readItemData(portal, map)] : [item, data]
}

async function readItemData(portal: Portal, item: Item): Promise<ItemData> {
  const isLayer = item.typeKeywords.includes('Analysis Ready')
  if (item.url) return { operationalLayers: [{ url: isLayer ? `${item.url}/0` : item.url }] }
  try {
    return JSON.parse(String((await portal.items.readData(item.id)) ?? '{}'))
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
  const serviceUrl = `${service.slice(placeholderOrigin.length)}/${kind === 'Image' ? 'Image' : 'Map'}Server`
  if (layer.layerType === 'OrluneTiledMapServiceLayer') return drawTiles(server, context, serviceUrl, bounds)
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
  await drawImage(server, context, `${serviceUrl}/${operation}?${parameters}`, 0, 0, width, height)
}

async function drawVectorTiles(
  server: FastifyInstance,
  painter: StylePainter,
  context: SKRSContext2D,
  styleUrl: string,
  bounds: number[],
) {
  const view = { box: bounds as Box, width, height, dpi: 72 }
  const image = await painter.draw(styleUrl, view, async (url) => {
    const { rawPayload, statusCode } = await server.inject({ url: url.slice(placeholderOrigin.length) })
    if (statusCode !== 200) throw new Error(`There is nothing at ${url}.`)
    return rawPayload
  })
  context.drawImage(await loadImage(image), 0, 0)
}

async function drawTiles(
  server: FastifyInstance,
  context: SKRSContext2D,
  serviceUrl: string,
  [left, bottom, right, top]: number[],
) {
  const worldWidth = 2 * Math.PI * earthRadius
  const level = Math.max(0, Math.ceil(Math.log2((worldWidth * width) / (right - left) / 256)))
  const tileSize = worldWidth / 2 ** level
  const scale = width / (right - left)
  const tilesPerSide = 2 ** level
  const column = (x: number) => Math.floor((x + worldWidth / 2) / tileSize)
  const row = (y: number) => Math.floor((worldWidth / 2 - y) / tileSize)
  for (let y = Math.max(0, row(top)); y <= Math.min(tilesPerSide - 1, row(bottom)); y++) {
    for (let x = column(left); x <= column(right); x++) {
      const url = `${serviceUrl}/tile/${level}/${y}/${((x % tilesPerSide) + tilesPerSide) % tilesPerSide}`
      const position = [
        (x * tileSize - worldWidth / 2 - left) * scale,
        (top - worldWidth / 2 + y * tileSize) * scale,
      ]
      await drawImage(server, context, url, position[0], position[1], tileSize * scale, tileSize * scale)
    }
  }
}

async function drawImage(
  server: FastifyInstance,
  context: SKRSContext2D,
  url: string,
  ...box: [left: number, top: number, width: number, height: number]
) {
  const { rawPayload, headers } = await server.inject({ url })
  if (String(headers['content-type']).startsWith('image/')) {
    context.drawImage(await loadImage(rawPayload), ...box)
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
  const x = (longitude: number) => (clamp(longitude, 360) * Math.PI * earthRadius) / 180
  // The poles would be infinitely far away.
  const y = (latitude: number) =>
    earthRadius * Math.log(Math.tan(Math.PI / 4 + (clamp(latitude, 85) * Math.PI) / 360))
  const center = [(x(west) + x(east)) / 2, (y(south) + y(north)) / 2]
  const halfWidth = Math.max(x(east) - x(west), ((y(north) - y(south)) * width) / height, 1) / 2
  const halfHeight = (halfWidth * height) / width
  return [center[0] - halfWidth, center[1] - halfHeight, center[0] + halfWidth, center[1] + halfHeight]
}

function clamp(degrees: number, limit: number): number {
  return Math.min(limit, Math.max(-limit, degrees))
}
