import { createCanvas, loadImage, type SKRSContext2D } from '@napi-rs/canvas'
import type { FastifyInstance } from 'fastify'
import { home, type Item } from './Items'
import type Portal from './Portal'

interface LayerRecord {
  url?: string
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

/** Drawn once for every state of an item. */
const drawn = new WeakMap<Item, Promise<Buffer>>()

/** An item without a picture of its own shows its map, drawn by the services that the map names. */
export default function drawThumbnail(server: FastifyInstance, portal: Portal, item: Item): Promise<Buffer> {
  let picture = drawn.get(item)
  if (!picture) drawn.set(item, (picture = draw(server, portal, item)))
  return picture
}

async function draw(server: FastifyInstance, portal: Portal, item: Item): Promise<Buffer> {
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  context.fillStyle = '#dce6ec'
  context.fillRect(0, 0, width, height)
  const [shown, data] = mapOf(portal, item)
  const bounds = boundsOf(shown.extent)
  for (const layer of [...(data.baseMap?.baseMapLayers ?? []), ...(data.operationalLayers ?? [])].slice(
    0,
    12,
  )) {
    if (layer.visibility !== false) await drawLayer(server, context, layer, bounds)
  }
  return canvas.encode('png')
}

/** The item's own map, or the one that an application shows. */
function mapOf(portal: Portal, item: Item): [Item, Data] {
  const data = read(portal, item)
  const shown = data.map?.itemId ? portal.items.find(data.map.itemId) : undefined
  return shown?.access === 'public' ? [shown, read(portal, shown)] : [item, data]
}

function read(portal: Portal, item: Item): Data {
  try {
    return JSON.parse(portal.items.data(item.id)?.toString() ?? '{}')
  } catch {
    return {}
  }
}

async function drawLayer(
  server: FastifyInstance,
  context: SKRSContext2D,
  layer: LayerRecord,
  bounds: number[],
) {
  const [, service, sublayer] = /^(.*)\/(?:Map|Feature)Server(?:\/(\d+))?$/.exec(layer.url ?? '') ?? []
  if (!service?.startsWith(home) || service.includes('/switch/')) return
  const visible = sublayer ? [sublayer] : layer.visibleLayers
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
  })
  const url = `${service.slice(home.length)}/MapServer/export?${parameters}`
  const { rawPayload, headers } = await server.inject({ url })
  if (!String(headers['content-type']).startsWith('image/')) return
  context.globalAlpha = layer.opacity ?? 1
  context.drawImage(await loadImage(rawPayload), 0, 0, width, height)
}

/** The extent in web Mercator, widened to the picture's shape. */
function boundsOf(extent: Item['extent']): number[] {
  const [[west, south], [east, north]] =
    extent.length === 2
      ? extent
      : [
          [-170, -55],
          [170, 75],
        ]
  const radius = 6378137
  const x = (longitude: number) => (longitude * Math.PI * radius) / 180
  const y = (latitude: number) => radius * Math.log(Math.tan(Math.PI / 4 + (latitude * Math.PI) / 360))
  const middle = [(x(west) + x(east)) / 2, (y(south) + y(north)) / 2]
  const half = Math.max(x(east) - x(west), ((y(north) - y(south)) * width) / height) / 2
  const tall = (half * height) / width
  return [middle[0] - half, middle[1] - tall, middle[0] + half, middle[1] + tall]
}
