import type { GeometryTypeName } from '../../geometry/jsonUtils'
import { type AnyRenderer, fromJson } from '../../renderers/jsonUtils'
import type { RendererJSON } from '../../renderers/Renderer'
import { fromJson as symbolFromJson } from '../../symbols/jsonUtils'
import type { SymbolJSON } from '../../symbols/MapSymbol'

type Drawn = { symbol?: SymbolJSON | null }

/**
 * Reads a layer's renderer. Symbols and renderers of newer services that aren't supported are replaced with plain ones,
 * so that features are visible all the same.
 */
export default function readRenderer(
  json: RendererJSON | null | undefined,
  geometryType?: GeometryTypeName | null,
): AnyRenderer | null {
  const plain = plainRenderer(geometryType ?? null)
  const known = (symbol: unknown) =>
    symbol && !symbolFromJson(symbol as SymbolJSON) ? (plain?.['symbol'] ?? null) : symbol
  const given = json && { ...json }
  for (const name of ['symbol', 'defaultSymbol']) if (given?.[name]) given[name] = known(given[name])
  for (const name of ['uniqueValueInfos', 'classBreakInfos'])
    if (given?.[name])
      given[name] = (given[name] as Drawn[]).map((info) => ({ ...info, symbol: known(info.symbol) }))
  return fromJson(given) ?? fromJson(plain)
}

/** The renderer for data that comes without one. */
function plainRenderer(geometryType: GeometryTypeName | null): RendererJSON | null {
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
