import { VectorTile, type VectorTileFeature } from '@mapbox/vector-tile'
import type { SKRSContext2D } from '@napi-rs/canvas'
import { PbfReader } from 'pbf'
import openPicture from '../../formats/openPicture'
import type { View } from '../../maps/readMap'
import tilesOf, { type Tile } from '../../maps/tilesOf'
import ServiceFault from '../../ServiceFault'
import tileInfo from '../tileInfo'
import Names, { type Sprite } from './paintNames'
import paintShapes from './paintShapes'
import StyleLayer, { type LayerJson } from './StyleLayer'

/** An image in Web Mercator. */
export type Part = Pick<View, 'box' | 'width' | 'height' | 'dpi'>

/** Requests a URL, and fails if the server refuses. */
export type Read = (address: string) => Promise<Buffer>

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

const atOnce = 12
const metresAtFirst = 78271.516964

/** Loads a map of vector tiles with its style. `paint` draws it as lines and letters instead of pixels. */
export default async function readDrawing(styleUrl: string, view: Part, read: Read) {
  const style = await jsonOf<StyleJson>(styleUrl, read)
  if (!Array.isArray(style.layers) || !style.sources) throw new ServiceFault(400, 'It has no style.')
  const unit = view.dpi / 96
  const exact = Math.log2(metresAtFirst / (((view.box[2] - view.box[0]) / view.width) * unit))
  // Without rounding, a zoom of 14.999999 would hide the layers that start at level 15.
  const zoom = Math.max(0, Number(exact.toFixed(3)))
  const layers = style.layers.map((layer) => new StyleLayer(layer, zoom)).filter(({ isShown }) => isShown)
  const used = Object.entries(style.sources).filter(
    ([id, { type }]) => type === 'vector' && layers.some(({ source }) => source === id),
  )
  const tiles = new Map<string, PlacedTile[]>()
  const sources = new Set<string>()
  for (const [id, source] of used) {
    const url = source.url ? beside(source.url, styleUrl).replace(/\/?$/, '/') : styleUrl
    const described = source.tiles ? source : await jsonOf<SourceJson>(url.replace(/\/$/, ''), read)
    const { copyrightText, attribution } = described as SourceJson
    sources.add(copyrightText ?? attribution ?? '')
    tiles.set(id, await readTiles(described, url, view, read))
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
          for (const tile of tiles.get(layer.source!) ?? []) paintShapes(context, layer, tile, unit)
        }
      }
      context.globalAlpha = 1
      const names = new Names(context, sprite, unit, view)
      for (const layer of layers.filter(({ type }) => type === 'symbol').reverse())
        for (const tile of tiles.get(layer.source!) ?? []) names.paint(layer, tile)
    },
  }
}

async function readTiles(source: SourceJson, url: string, view: Part, read: Read): Promise<PlacedTile[]> {
  const { tiles: templates = [], maxLOD, maxzoom = maxLOD ?? Infinity } = source
  if (!templates.length) throw new ServiceFault(400, 'Its server has no tiles.')
  const scheme = source.tileInfo ?? tileInfo
  const lods = scheme.lods.filter(({ level }) => level <= maxzoom)
  const wanted = tilesOf({ ...scheme, lods }, view, (z, y, x) => {
    const values: Record<string, number> = { z, y, x }
    return beside(templates[0], url).replace(/\{([xyz])\}/g, (_, place) => String(values[place]))
  })
  const placed: PlacedTile[] = []
  const rest = wanted.entries()
  await Promise.all(
    Array.from({ length: atOnce }, async () => {
      for (const [index, tile] of rest) {
        try {
          placed[index] = new PlacedTile(tile, new VectorTile(new PbfReader(await read(tile.address))))
        } catch {
          // The map is still useful without this tile.
        }
      }
    }),
  )
  if (wanted.length && !placed.length) throw new ServiceFault(400, 'Its tiles can’t be read.')
  // Keep the order of the tiles, whichever loaded first, because the first names get the space.
  return placed.flat()
}

/** Null if the icons can't be loaded: the map is still useful without them. */
async function readSprite(sprite: unknown, styleUrl: string, read: Read): Promise<Sprite | null> {
  if (typeof sprite !== 'string') return null
  const [path, query] = beside(sprite, styleUrl).split('?')
  const file = (type: string) => `${path}@2x.${type}${query ? `?${query}` : ''}`
  try {
    const icons = await jsonOf<Sprite['icons']>(file('json'), read)
    const picture = await openPicture(await read(file('png')))
    return picture ? { icons, picture } : null
  } catch {
    return null
  }
}

async function jsonOf<T>(address: string, read: Read): Promise<T> {
  const url = new URL(address)
  url.searchParams.set('f', 'json')
  try {
    return JSON.parse((await read(url.href)).toString())
  } catch (error) {
    if (error instanceof ServiceFault) throw error
    throw new ServiceFault(400, 'Its server returned an unexpected response.')
  }
}

function beside(address: string, base: string): string {
  return new URL(address, base).href.replace(/%7B(\w+)%7D/gi, '{$1}')
}

/** A tile and its position in the image. */
export class PlacedTile {
  readonly place: Tile['place']

  constructor(
    { place }: Tile,
    private tile: VectorTile,
  ) {
    // Whole pixels leave no gaps between tiles.
    this.place = place.map(Math.round) as Tile['place']
  }

  featuresOf(layer: StyleLayer): VectorTileFeature[] {
    const found = this.tile.layers[layer.from ?? '']
    const features = Array.from({ length: found?.length ?? 0 }, (_, index) => found.feature(index))
    return features.filter((feature) => layer.accepts(feature))
  }

  /** The feature's lines in pixels of the image. */
  linesOf(feature: VectorTileFeature): [x: number, y: number][][] {
    const [left, top, right, bottom] = this.place
    const [across, down] = [(right - left) / feature.extent, (bottom - top) / feature.extent]
    return feature.loadGeometry().map((line) => line.map(({ x, y }) => [left + x * across, top + y * down]))
  }

  /** Whether a point is on this tile. A point on the edge between two tiles is only on one of them. */
  holds({ x, y }: { x: number; y: number }): boolean {
    const [left, top, right, bottom] = this.place
    return x >= left && x < right && y >= top && y < bottom
  }
}
