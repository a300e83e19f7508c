import type Graphic from '../../graphic'
import ClassBreaksRenderer from '../../renderers/ClassBreaksRenderer'
import TextSymbol from '../../symbols/TextSymbol'

/** What a point's text is drawn with; null for all that isn't drawn as text. */
export default function textSymbolOf(graphic: Graphic): TextSymbol | null {
  const { type } = graphic.geometry ?? {}
  if (type !== 'point' && type !== 'multipoint') return null
  const layer = graphic.getLayer()
  const symbol = graphic.symbol ?? layer?._getSymbol(graphic) ?? variedSymbol(layer?.renderer)
  return symbol instanceof TextSymbol ? symbol : null
}

/** A single class that only sizes, colours or opacities vary stands for all values. */
function variedSymbol(renderer: unknown) {
  if (!(renderer instanceof ClassBreaksRenderer) || renderer.infos.length !== 1) return null
  const isVaried = (['sizeInfo', 'colorInfo', 'opacityInfo'] as const).some((type) =>
    renderer.hasVisualVariables(type, false),
  )
  return isVaried ? (renderer.infos[0]!.symbol ?? renderer.defaultSymbol) : null
}
