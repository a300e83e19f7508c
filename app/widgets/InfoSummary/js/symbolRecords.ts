import type { ColorValue } from 'corvane/Color'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import SimpleFillSymbol, { type FillStyle } from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol, { type LineStyle } from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol, { type MarkerStyle } from 'corvane/symbols/SimpleMarkerSymbol'
import type { IconRecord, LayerRecord, SymbolData } from '../InfoSummaryConfig'

/** Reads a symbol from a service's record, or from a symbol object that was stored as JSON. */
export function symbolFrom(record: IconRecord | string | null | undefined): MapSymbol | null {
  if (!record || typeof record === 'string') return null
  const symbol = fromJson(record as unknown as SymbolJSON)
  if (symbol) return symbol
  const { type, url, width, height, size, outline } = record
  const color = record['color'] as ColorValue | null
  if (typeof url === 'string') return new PictureMarkerSymbol(url, Number(width) || 12, Number(height) || 12)
  const line = outline ? createLine(outline as IconRecord) : null
  if (type === 'simplefillsymbol') return new SimpleFillSymbol(styleOf<FillStyle>(record), line, color)
  if (type === 'simplelinesymbol' || type === 'cartographiclinesymbol') return createLine(record)
  if (type !== 'simplemarkersymbol' && size == null) return null
  const marker = new SimpleMarkerSymbol(styleOf<MarkerStyle>(record), Number(size) || 12, line, color)
  marker.path = (record['path'] as string) ?? null
  return marker
}

function createLine(record: IconRecord): SimpleLineSymbol {
  const width = Number(record['width'] ?? 1)
  if (String(record['type']).startsWith('corvane'))
    return new SimpleLineSymbol(record as unknown as SymbolJSON)
  return new SimpleLineSymbol(styleOf<LineStyle>(record), record['color'] as ColorValue | null, width)
}

/** Services start their style names with the type, such as "corvaneSMSCircle". */
function styleOf<Style extends string>({ style }: IconRecord): Style | null {
  return style
    ? (String(style)
        .replace(/^corvane[A-Z]{3}/, '')
        .toLowerCase() as Style)
    : null
}

/** The HTML of a layer's icon. Older settings have none for an uploaded icon, so use the icon itself, which is HTML. */
export function getIconMarkup({ imageData, symbolData }: LayerRecord): string | undefined {
  const { icon } = symbolData ?? {}
  return imageData === '<div></div>' && typeof icon === 'string' ? icon : imageData
}

/** The URL of a layer's icon, or null if the icon is a drawing. */
export function getImageUrl({ icon, s }: SymbolData = {}): string | null {
  const { url, imageData } = (typeof icon === 'object' ? icon : null) ?? {}
  const isData = (text: unknown): text is string => typeof text === 'string' && text.includes('data:image')
  const isInApp = (text: unknown): text is string => typeof text === 'string' && text.includes('${appPath}')
  if (isInApp(url) || isData(url)) return resolveAppPath(url)
  if (isData(imageData)) return imageData
  if (isData(s) && !s.includes('<svg')) return s
  return isInApp(s) ? resolveAppPath(s) : null
}

function resolveAppPath(url: string): string {
  return url.replaceAll('${appPath}', location.origin + location.pathname)
}
