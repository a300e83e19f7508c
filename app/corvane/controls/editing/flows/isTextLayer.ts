import type FeatureLayer from '../../../layers/FeatureLayer'
import type MapSymbol from '../../../symbols/MapSymbol'
import TextSymbol from '../../../symbols/TextSymbol'

/** Where the different renderers have their symbols. */
interface Symbols {
  symbol?: MapSymbol | null
  infos?: { symbol: MapSymbol | null }[]
}

/** Whether a layer's points are shown as text. */
export default function isTextLayer({ geometryType, renderer }: FeatureLayer): boolean {
  const { symbol, infos = [] } = (renderer ?? {}) as Symbols
  const symbols = [symbol, ...infos.map((info) => info.symbol)].filter((candidate) => !!candidate)
  const isText = symbols.length > 0 && symbols.every((candidate) => candidate instanceof TextSymbol)
  return geometryType === 'corvaneGeometryPoint' && isText
}
