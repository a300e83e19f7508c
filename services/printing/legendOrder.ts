import type { LayerJson } from './definition'
import type { LegendGroup, LegendItem } from './layers/Printable'

/** What services call the symbol of all other values where nobody has named it. */
const nameless = '<all other values>'

/** Whether the page draws it, and not a service. */
export function isOfPage({ url, layerDefinition, featureCollection, service }: LayerJson): boolean {
  return !!service || !!featureCollection || !!layerDefinition || /\/\d+\/?$/.test(url ?? '')
}

/**
 * The symbols of a layer as the page's own legend has them: classes from the largest on where the page says how they
 * look, and the symbol of all other values last.
 */
export default function inOrder({ id, items }: LegendGroup, layer: LayerJson, others: string): LegendItem[] {
  const rest = items.some(({ values }) => values) ? items.find(({ values }) => !values) : undefined
  const isPageLayer = isOfPage(layer)
  const classes = items.filter((item, index) => {
    // Values that share a name are one thing to the reader.
    const isNamed = isPageLayer && items.slice(0, index).some(({ label }) => label && label === item.label)
    return item !== rest && !isNamed
  })
  const own = layer.layers?.find((sublayer) => sublayer.id === id)?.layerDefinition?.drawingInfo
  const { type } = (isPageLayer ? items[0]?.drawingInfo : own)?.renderer ?? {}
  if (type === 'classBreaks') classes.reverse()
  if (!rest || (rest.label === nameless && !isPageLayer)) return classes
  return [...classes, { ...rest, label: rest.label === nameless ? others : rest.label }]
}
