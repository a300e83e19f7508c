import type { LayerJson } from './definition'
import type { LegendGroup, LegendItem } from './layers/Printable'

/** The services' default label for all other values. */
const defaultLabel = '<all other values>'

/** Whether the page draws the layer, instead of a service. */
export function isDrawnByPage({ url, layerDefinition, featureCollection, service }: LayerJson): boolean {
  return !!service || !!featureCollection || !!layerDefinition || /\/\d+\/?$/.test(url ?? '')
}

/**
 * Sorts a layer's symbols like the page's legend. Class breaks that the page has defined start with the highest, and
 * the symbol for all other values is last.
 */
export default function sortLegend(
  { id, items }: LegendGroup,
  layer: LayerJson,
  otherLabel: string,
): LegendItem[] {
  const otherValues = items.some(({ values }) => values) ? items.find(({ values }) => !values) : undefined
  const isPageLayer = isDrawnByPage(layer)
  const classes = items.filter((item, index) => {
    // List values with the same label only once.
    const isRepeated = isPageLayer && items.slice(0, index).some(({ label }) => label && label === item.label)
    return item !== otherValues && !isRepeated
  })
  const sublayerInfo = layer.layers?.find((sublayer) => sublayer.id === id)?.layerDefinition?.drawingInfo
  const { type } = (isPageLayer ? items[0]?.drawingInfo : sublayerInfo)?.renderer ?? {}
  if (type === 'classBreaks') classes.reverse()
  if (!otherValues || (otherValues.label === defaultLabel && !isPageLayer)) return classes
  return [
    ...classes,
    { ...otherValues, label: otherValues.label === defaultLabel ? otherLabel : otherValues.label },
  ]
}
