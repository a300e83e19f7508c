import { isSameOrigin } from 'toolkit/appUrl'
import { getSymbolImage } from '../../layers/drawing/symbolImages'
import { imageUrlToJson } from '../../symbols/imageUrls'
import type { SymbolJSON } from '../../symbols/MapSymbol'
import { parseUrl } from '../../urlUtils'
import pathToImage from './pathToImage'

/** A cache of converted symbols, because many features look the same. */
export type SymbolCache = Map<string, object>

/** Converts symbols, or a record with symbols at any depth, to what every print service can draw. */
export default function simplifySymbols<T>(json: T, cache: SymbolCache = new Map()): T {
  const getOrCreate = (key: string, create: () => object) => {
    const symbol = cache.get(key) ?? create()
    cache.set(key, symbol)
    return symbol
  }
  const visit = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value
    if (Array.isArray(value)) return value.map(visit)
    const { type, path, url } = value as Partial<SymbolJSON>
    if (type === 'corvaneSMS' && path)
      return getOrCreate(JSON.stringify(value), () => pathToImage(value as SymbolJSON))
    const copy = Object.fromEntries(Object.entries(value).map(([name, part]) => [name, visit(part)]))
    if (url && /^corvaneP[MF]S$/.test(type ?? ''))
      return { ...copy, ...getOrCreate(String(url), () => encodeImage(String(url))) }
    if (type !== 'corvaneCLS') return copy
    const { cap, join, meterLimit, miterLimit, ...line } = copy
    return { ...line, type: 'corvaneSLS' }
  }
  return visit(json) as T
}

/** Includes images from the page's own server, because a print service may not be able to reach it. */
function encodeImage(url: string): object {
  const image = isSameOrigin(url) ? getSymbolImage(url, () => undefined) : null
  if (!image?.naturalWidth) return { url: parseUrl(url)?.href }
  const canvas = document.createElement('canvas')
  canvas.width = image.naturalWidth
  canvas.height = image.naturalHeight
  canvas.getContext('2d')!.drawImage(image, 0, 0)
  return { url: undefined, ...imageUrlToJson(canvas.toDataURL()) }
}
