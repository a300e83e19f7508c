import { isSameOrigin } from 'toolkit/appUrl'
import { pictureAt } from '../../layers/drawing/pictures'
import type { SymbolJSON } from '../../symbols/MapSymbol'
import { pictureToJson } from '../../symbols/pictures'
import { absolute } from '../../urlUtils'
import pictureOfPath from './pictureOfPath'

/** A cache of converted symbols, because many features look the same. */
export type Made = Map<string, object>

/** Converts symbols, or a record with symbols at any depth, to what every print service can draw. */
export default function plainSymbols<T>(json: T, made: Made = new Map()): T {
  const once = (key: string, make: () => object) => {
    const known = made.get(key) ?? make()
    made.set(key, known)
    return known
  }
  const visit = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value
    if (Array.isArray(value)) return value.map(visit)
    const { type, path, url } = value as Partial<SymbolJSON>
    if (type === 'corvaneSMS' && path)
      return once(JSON.stringify(value), () => pictureOfPath(value as SymbolJSON))
    const copy = Object.fromEntries(Object.entries(value).map(([name, part]) => [name, visit(part)]))
    if (url && /^corvaneP[MF]S$/.test(type ?? ''))
      return { ...copy, ...once(String(url), () => sentPicture(String(url))) }
    if (type !== 'corvaneCLS') return copy
    const { cap, join, meterLimit, miterLimit, ...line } = copy
    return { ...line, type: 'corvaneSLS' }
  }
  return visit(json) as T
}

/** Includes images from the page's own server, because a print service may not be able to reach it. */
function sentPicture(url: string): object {
  const image = isSameOrigin(url) ? pictureAt(url, () => undefined) : null
  if (!image?.naturalWidth) return { url: absolute(url)?.href }
  const canvas = document.createElement('canvas')
  canvas.width = image.naturalWidth
  canvas.height = image.naturalHeight
  canvas.getContext('2d')!.drawImage(image, 0, 0)
  return { url: undefined, ...pictureToJson(canvas.toDataURL()) }
}
