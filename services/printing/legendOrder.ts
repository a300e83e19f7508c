import type { LayerJson } from './definition'
import type { LegendGroup, LegendItem } from './layers/Printable'

/** The services' default label for all other values. */
const nameless = '<all other values>'

/** Whether the page draws the layer, instead of a service. */
export function isOfPage({ url, layerDefinition, featureCollection, service }: LayerJson): boolean {
  return !!service || !!featureCollection || !!layerDefinition || /\/\d+\/?$/.test(url ?? '')
}

/**
 * Sorts a layer's symbols like the page's legend. Class breaks that the page has defined start with the highest, and
 * the symbol for all other values is last.
 */
export default function inOrder({ id, items }: LegendGroup, layer: LayerJson, others: string): LegendItem[] {
  const rest = items.some(({ values }) => values) ? items.find(({ values }) => !values) : undefined
  const isPageLayer = isOfPage(layer)
  const classes = items.filter((item, index) => {
    // List values with the same label only once.
    const isNamed = isPageLayer && items.slice(0, index).some(({ label }) => label && label === item.label)
    return item !== rest && !isNamed
  })
  const own = layer.layers?.find((sublayer) => sublayer.id === id)?.layerDefinition?.drawingInfo
  const { type } = (isPageLayer ? items[0]?.drawingInfo : own)?.renderer ?? {}
  if (type === 'classBreaks') classes.reverse()
  if (!rest || (rest.label === nameless && !isPageLayer)) return classes
  return [...classes, { ...rest, label: rest.label === nameless ? others : rest.label }]
}
