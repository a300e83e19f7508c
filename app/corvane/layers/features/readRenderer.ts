import type { GeometryTypeName } from '../../geometry/jsonUtils'
import { type AnyRenderer, fromJson } from '../../renderers/jsonUtils'
import type { RendererJSON } from '../../renderers/Renderer'
import { fromJson as symbolFromJson } from '../../symbols/jsonUtils'
import type { SymbolJSON } from '../../symbols/MapSymbol'

type SymbolInfo = { symbol?: SymbolJSON | null }

/**
 * Reads a layer's renderer. Symbols and renderers of newer services that aren't supported are replaced with plain ones,
 * so that features are visible all the same.
 */
export default function readRenderer(
  json: RendererJSON | null | undefined,
  geometryType?: GeometryTypeName | null,
): AnyRenderer | null {
  const fallback = createPlainRenderer(geometryType ?? null)
  const replaceUnknown = (symbol: unknown) =>
    symbol && !symbolFromJson(symbol as SymbolJSON) ? (fallback?.['symbol'] ?? null) : symbol
  const renderer = json && { ...json }
  for (const name of ['symbol', 'defaultSymbol'])
    if (renderer?.[name]) renderer[name] = replaceUnknown(renderer[name])
  for (const name of ['uniqueValueInfos', 'classBreakInfos'])
    if (renderer?.[name])
      renderer[name] = (renderer[name] as SymbolInfo[]).map((info) => ({
        ...info,
        symbol: replaceUnknown(info.symbol),
      }))
  return fromJson(renderer) ?? fromJson(fallback)
}

/** The renderer for data that comes without one. */
function createPlainRenderer(geometryType: GeometryTypeName | null): RendererJSON | null {
  const outline = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [43, 108, 176, 255], width: 1.5 }
  const color = [43, 108, 176, 90]
  const symbol = {
    corvaneGeometryPoint: { type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 8, color, outline },
    corvaneGeometryMultipoint: { type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 8, color, outline },
    corvaneGeometryPolyline: outline,
    corvaneGeometryPolygon: { type: 'corvaneSFS', style: 'corvaneSFSSolid', color, outline },
    corvaneGeometryEnvelope: { type: 'corvaneSFS', style: 'corvaneSFSSolid', color, outline },
  }
  return geometryType && { type: 'simple', symbol: symbol[geometryType] }
}
