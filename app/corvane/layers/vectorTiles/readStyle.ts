import Extent from '../../geometry/Extent'
import type { ExtentJSON } from '../../geometry/Geometry'
import request from '../../request'
import { appendPath, parseUrl, withoutQuery } from '../../urlUtils'
import TileInfo, { type TileInfoJSON } from '../TileInfo'
import { webMercatorWorld } from '../webMercatorTiles'
import type { FontFaces } from './loadFontFaces'

/** The parts of a style document that the map reads itself. */
export interface StyleJSON {
  version: number
  name?: string
  sources: Record<string, SourceJSON>
  layers: { id: string; type: string; source?: string }[]
  sprite?: string | { id: string; url: string }[]
  'font-faces'?: FontFaces
}

interface SourceJSON {
  type: string
  url?: string
  tiles?: string[]
}

/** A source's description of its tiles, either from a service or from a plain tile server. */
interface TilesJSON extends SourceJSON {
  tileInfo?: TileInfoJSON
  maxLOD?: number
  minzoom?: number
  maxzoom?: number
  fullExtent?: ExtentJSON
  initialExtent?: ExtentJSON
  copyrightText?: string
  attribution?: string
}

export interface TileSource {
  id: string
  /** URLs with the placeholders "{z}", "{x}", and "{y}". */
  templates: string[]
  tileInfo: TileInfo
  /** The first and last level with tiles. */
  minLevel: number
  maxLevel: number
  fullExtent: Extent
  initialExtent: Extent
  copyright: string
  /** Whether the server leaves out tiles that have no more detail than the coarser one that contains them. */
  isSparse: boolean
}

export interface Sprite {
  icons: object
  imageUrl: string
}

export interface VectorStyle {
  url: string
  json: StyleJSON
  /** The bottom one first. */
  sources: TileSource[]
  sprite: Sprite | null
}

/** Milliseconds that a server has for each document. */
const documentTimeout = 15_000

function fetchJson<T>(url: string, content?: Record<string, unknown>): Promise<T> {
  return request<T>({ url, content, timeout: documentTimeout })
}

/** Reads a style document, or that of a service, and everything that it refers to. */
export default async function readStyle(requestedUrl: string): Promise<VectorStyle> {
  const url = await getStyleUrl(requestedUrl)
  const json = await fetchJson<StyleJSON>(url)
  if (json?.version !== 8 || !Array.isArray(json.layers) || !json.sources)
    throw new Error(`There is no style for vector tiles at ${withoutQuery(url)}.`)
  const ids = new Set(json.layers.flatMap(({ source }) => source ?? []))
  const sourceIds = [...ids].filter((id) => json.sources[id]?.type === 'vector')
  if (!sourceIds.length) throw new Error(`The style at ${withoutQuery(url)} has no vector tiles.`)
  const [sprite, ...sources] = await Promise.all([
    readSprite(json, url),
    ...sourceIds.map((id) => readSource(id, json.sources[id]!, url)),
  ])
  return { url: parseUrl(url)!.href, json, sources, sprite }
}

async function getStyleUrl(url: string): Promise<string> {
  if (!/\/VectorTileServer\/?$/i.test(withoutQuery(url))) return url
  const { defaultStyles = 'resources/styles' } = await fetchJson<{ defaultStyles?: string }>(url, {
    f: 'json',
  })
  return appendPath(appendPath(url, defaultStyles), 'root.json')
}

async function readSource(id: string, source: SourceJSON, styleUrl: string): Promise<TileSource> {
  const url = source.url ? resolveUrl(source.url, styleUrl).replace(/\/$/, '') : styleUrl
  const description = source.tiles ? source : await fetchJson<TilesJSON>(url, { f: 'json' })
  const json: TilesJSON = { ...description, ...source }
  if (!json.tiles?.length) throw new Error(`There are no vector tiles at ${withoutQuery(url)}.`)
  const tileInfo = new TileInfo(json.tileInfo ?? defaultTileInfo)
  const lastLevel = tileInfo.lods.at(-1)!.level
  const fullExtent = json.fullExtent ? new Extent(json.fullExtent) : webMercatorWorld()
  return {
    id,
    // Tile URLs are relative to the service, or to the style document if it lists them itself.
    templates: json.tiles.map((template) => resolveUrl(template, source.tiles ? styleUrl : `${url}/`)),
    tileInfo,
    minLevel: json.minzoom ?? tileInfo.lods[0]!.level,
    maxLevel: Math.min(json.maxLOD ?? json.maxzoom ?? lastLevel, lastLevel),
    fullExtent,
    initialExtent: json.initialExtent ? new Extent(json.initialExtent) : fullExtent,
    copyright: json.copyrightText ?? json.attribution ?? '',
    isSparse: !!json.tileInfo,
  }
}

/** Reads the style's icons. If that fails, the map is shown without them. */
async function readSprite({ sprite }: StyleJSON, styleUrl: string): Promise<Sprite | null> {
  const spriteUrl = typeof sprite === 'string' ? sprite : sprite?.[0]?.url
  if (!spriteUrl) return null
  const [path = '', query] = resolveUrl(spriteUrl, styleUrl).split('?')
  const urlFor = (type: string) =>
    `${path}${devicePixelRatio > 1 ? '@2x' : ''}.${type}${query ? `?${query}` : ''}`
  try {
    return { icons: await fetchJson<object>(urlFor('json')), imageUrl: urlFor('png') }
  } catch (error) {
    console.warn('The icons of a style for vector tiles are missing.', error)
    return null
  }
}

/** Resolves a URL relative to another one, and keeps its placeholders. */
export function resolveUrl(url: string, base: string): string {
  // URLs can't be relative to a document that only exists in the page.
  return parseUrl(url, parseUrl(base)?.href)?.href.replace(/%7B(\w+)%7D/gi, '{$1}') ?? url
}

const edge = 20037508.342787

/** The tile scheme of most vector tiles. They are twice as wide as image tiles, so their levels are one lower. */
const defaultTileInfo: TileInfoJSON = {
  rows: 512,
  cols: 512,
  origin: { x: -edge, y: edge },
  spatialReference: { wkid: 102100 },
  lods: Array.from({ length: 23 }, (_, level) => ({
    level,
    resolution: 78271.516964 / 2 ** level,
    scale: 295828763.7957775 / 2 ** level,
  })),
}
