import { VectorTile, type VectorTileFeature } from '@mapbox/vector-tile'
import type { SKRSContext2D } from '@napi-rs/canvas'
import { PbfReader } from 'pbf'
import openImage from '../../formats/openImage'
import type { View } from '../../maps/readMap'
import tilesOf, { type Tile } from '../../maps/tilesOf'
import ServiceFault from '../../ServiceFault'
import tileInfo from '../tileInfo'
import LabelPainter, { type Sprite } from './LabelPainter'
import paintShapes from './paintShapes'
import StyleLayer, { type LayerJson } from './StyleLayer'

/** An image in Web Mercator. */
export type ImageView = Pick<View, 'box' | 'width' | 'height' | 'dpi'>

/** Requests a URL, and fails if the server refuses. */
export type FetchUrl = (url: string) => Promise<Buffer>

interface StyleJson {
  version?: number
  sprite?: unknown
  sources?: Record<string, { type: string; url?: string; tiles?: string[] }>
  layers?: LayerJson[]
}

interface SourceJson {
  tiles?: string[]
  tileInfo?: Parameters<typeof tilesOf>[0]
  maxLOD?: number
  maxzoom?: number
  copyrightText?: string
  attribution?: string
}

const maxRequests = 12
const levelZeroResolution = 78271.516964

/** Loads a map of vector tiles with its style. `paint` draws it as lines and letters instead of pixels. */
export default async function loadVectorTiles(styleUrl: string, view: ImageView, read: FetchUrl) {
  const style = await fetchJson<StyleJson>(styleUrl, read)
  if (!Array.isArray(style.layers) || !style.sources) throw new ServiceFault(400, 'It has no style.')
  const pixelRatio = view.dpi / 96
  const exactZoom = Math.log2(levelZeroResolution / (((view.box[2] - view.box[0]) / view.width) * pixelRatio))
  // Without rounding, a zoom of 14.999999 would hide the layers that start at level 15.
  const zoom = Math.max(0, Number(exactZoom.toFixed(3)))
  const layers = style.layers.map((layer) => new StyleLayer(layer, zoom)).filter(({ isVisible }) => isVisible)
  const usedSources = Object.entries(style.sources).filter(
    ([id, { type }]) => type === 'vector' && layers.some(({ source }) => source === id),
  )
  const tiles = new Map<string, PlacedTile[]>()
  const sources = new Set<string>()
  for (const [id, source] of usedSources) {
    const url = source.url ? resolveUrl(source.url, styleUrl).replace(/\/?$/, '/') : styleUrl
    const description = source.tiles ? source : await fetchJson<SourceJson>(url.replace(/\/$/, ''), read)
    const { copyrightText, attribution } = description as SourceJson
    sources.add(copyrightText ?? attribution ?? '')
    tiles.set(id, await readTiles(description, url, view, read))
  }
  const sprite = await readSprite(style.sprite, styleUrl, read)
  return {
    source: [...sources].join('; '),
    paint(context: SKRSContext2D) {
      for (const layer of layers) {
        if (layer.type === 'background') {
          context.fillStyle = String(layer.value('background-color'))
          context.fillRect(0, 0, view.width, view.height)
        } else if (layer.type === 'fill' || layer.type === 'line') {
          for (const tile of tiles.get(layer.source!) ?? []) paintShapes(context, layer, tile, pixelRatio)
        }
      }
      context.globalAlpha = 1
      const labelPainter = new LabelPainter(context, sprite, pixelRatio, view)
      for (const layer of layers.filter(({ type }) => type === 'symbol').reverse())
        for (const tile of tiles.get(layer.source!) ?? []) labelPainter.paint(layer, tile)
    },
  }
}

async function readTiles(
  source: SourceJson,
  url: string,
  view: ImageView,
  read: FetchUrl,
): Promise<PlacedTile[]> {
  const { tiles: templates = [], maxLOD, maxzoom = maxLOD ?? Infinity } = source
  if (!templates.length) throw new ServiceFault(400, 'Its server has no tiles.')
  const scheme = source.tileInfo ?? tileInfo
  const lods = scheme.lods.filter(({ level }) => level <= maxzoom)
  const requestedTiles = tilesOf({ ...scheme, lods }, view, (z, y, x) => {
    const values: Record<string, number> = { z, y, x }
    return resolveUrl(templates[0], url).replace(/\{([xyz])\}/g, (_, name) => String(values[name]))
  })
  const placedTiles: PlacedTile[] = []
  const queue = requestedTiles.entries()
  await Promise.all(
    Array.from({ length: maxRequests }, async () => {
      for (const [index, tile] of queue) {
        try {
          placedTiles[index] = new PlacedTile(tile, new VectorTile(new PbfReader(await read(tile.url))))
        } catch {
          // The map is still useful without this tile.
        }
      }
    }),
  )
  if (requestedTiles.length && !placedTiles.length) throw new ServiceFault(400, 'Its tiles can’t be read.')
  // Keep the order of the tiles, whichever loaded first, because the first names get the space.
  return placedTiles.flat()
}

/** Null if the icons can't be loaded: the map is still useful without them. */
async function readSprite(sprite: unknown, styleUrl: string, read: FetchUrl): Promise<Sprite | null> {
  if (typeof sprite !== 'string') return null
  const [path, query] = resolveUrl(sprite, styleUrl).split('?')
  const spriteUrl = (type: string) => `${path}@2x.${type}${query ? `?${query}` : ''}`
  try {
    const icons = await fetchJson<Sprite['icons']>(spriteUrl('json'), read)
    const image = await openImage(await read(spriteUrl('png')))
    return image ? { icons, image } : null
  } catch {
    return null
  }
}

async function fetchJson<T>(documentUrl: string, read: FetchUrl): Promise<T> {
  const url = new URL(documentUrl)
  url.searchParams.set('f', 'json')
  try {
    return JSON.parse((await read(url.href)).toString())
  } catch (error) {
    if (error instanceof ServiceFault) throw error
    throw new ServiceFault(400, 'Its server returned an unexpected response.')
  }
}

function resolveUrl(url: string, base: string): string {
  return new URL(url, base).href.replace(/%7B(\w+)%7D/gi, '{$1}')
}

/** A tile and its position in the image. */
export class PlacedTile {
  readonly box: Tile['box']

  constructor(
    { box }: Tile,
    private tile: VectorTile,
  ) {
    // Whole pixels leave no gaps between tiles.
    this.box = box.map(Math.round) as Tile['box']
  }

  featuresOf(layer: StyleLayer): VectorTileFeature[] {
    const found = this.tile.layers[layer.sourceLayer ?? '']
    const features = Array.from({ length: found?.length ?? 0 }, (_, index) => found.feature(index))
    return features.filter((feature) => layer.accepts(feature))
  }

  /** The feature's lines in pixels of the image. */
  linesOf(feature: VectorTileFeature): [x: number, y: number][][] {
    const [left, top, right, bottom] = this.box
    const [scaleX, scaleY] = [(right - left) / feature.extent, (bottom - top) / feature.extent]
    return feature.loadGeometry().map((line) => line.map(({ x, y }) => [left + x * scaleX, top + y * scaleY]))
  }

  /** Whether a point is on this tile. A point on the edge between two tiles is only on one of them. */
  contains({ x, y }: { x: number; y: number }): boolean {
    const [left, top, right, bottom] = this.box
    return x >= left && x < right && y >= top && y < bottom
  }
}
