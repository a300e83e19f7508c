import type Graphic from '../../graphic'
import ClassBreaksRenderer from '../../renderers/ClassBreaksRenderer'
import TextSymbol from '../../symbols/TextSymbol'

/** The text symbol of a point, or null if it isn't drawn as text. */
export default function textSymbolOf(graphic: Graphic): TextSymbol | null {
  const { type } = graphic.geometry ?? {}
  if (type !== 'point' && type !== 'multipoint') return null
  const layer = graphic.getLayer()
  const symbol = graphic.symbol ?? layer?._getSymbol(graphic) ?? getOnlyClassSymbol(layer?.renderer)
  return symbol instanceof TextSymbol ? symbol : null
}

/** If visual variables vary a renderer's only class, its symbol applies to all values. */
function getOnlyClassSymbol(renderer: unknown) {
  if (!(renderer instanceof ClassBreaksRenderer) || renderer.infos.length !== 1) return null
  const isVaried = (['sizeInfo', 'colorInfo', 'opacityInfo'] as const).some((type) =>
    renderer.hasVisualVariables(type, false),
  )
  return isVaried ? (renderer.infos[0]!.symbol ?? renderer.defaultSymbol) : null
}
