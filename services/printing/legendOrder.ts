import type { LayerJson } from './definition'
import type { LegendGroup, LegendItem } from './layers/Printable'

/** What services call the symbol of all other values where nobody has named it. */
const nameless = '<all other values>'

/**
 * The symbols of a layer as the page's own legend has them: classes from the largest on where the page says how they
 * look, and the symbol of all other values last.
 */
export default function inOrder(
  { id, items }: LegendGroup,
  { url, layers, layerDefinition, featureCollection }: LayerJson,
  others: string,
): LegendItem[] {
  const rest = items.some(({ values }) => values) ? items.find(({ values }) => !values) : undefined
  const classes = items.filter((item) => item !== rest)
  const isOfPage = !!featureCollection || !!layerDefinition || /\/\d+\/?$/.test(url ?? '')
  const own = layers?.find((layer) => layer.id === id)?.layerDefinition?.drawingInfo
  const { type } = (isOfPage ? items[0]?.drawingInfo : own)?.renderer ?? {}
  if (type === 'classBreaks') classes.reverse()
  if (!rest || (rest.label === nameless && !isOfPage)) return classes
  return [...classes, { ...rest, label: rest.label === nameless ? others : rest.label }]
}
