import { toLocalNotation } from 'toolkit/numbers'
import addToken from '../../io/addToken'
import type Layer from '../../layers/layer'
import type OrluneDynamicMapServiceLayer from '../../layers/OrluneDynamicMapServiceLayer'
import { getLegendImageUrl, type LegendEntry, type ServiceLegend } from '../../layers/serviceLegend'
import { addBackgroundIfPale } from './pale'
import { createRowsTable, type Row } from './rowsTable'

/** What determines a sublayer's legend entries besides the service's legend. */
export interface EntryOptions {
  version: number
  isImageService: boolean
  /** The type of the renderer that the layer sets for the sublayer, if any. */
  rendererType?: string
  hidesDefault: boolean
}

/** Other values come last, and class breaks in descending order. Services list breaks in ascending order. */
export function sortEntries(entries: LegendEntry[], rendererType?: string): LegendEntry[] {
  const otherValues = entries.some(({ values }) => values) ? entries.find(({ values }) => !values) : undefined
  const classes = entries.filter((entry) => entry !== otherValues)
  if (rendererType === 'classBreaks') classes.reverse()
  return otherValues ? [...classes, otherValues] : classes
}

export function getVisibleEntries(
  { legend = [], layerType }: ServiceLegend,
  { version, isImageService, rendererType, hidesDefault }: EntryOptions,
): LegendEntry[] {
  const isPlain = version < 10.1 || legend.length < 2
  const mayBeNameless = layerType === 'Raster Layer' || (isImageService && version >= 10.3)
  return (isPlain || isImageService ? legend : sortEntries(legend, rendererType)).filter(
    ({ label, values, url, imageData }) =>
      (url || imageData) &&
      (isPlain || values || (!hidesDefault && label !== '<all other values>' && (!!label || mayBeNameless))),
  )
}

interface RowOptions {
  alignRight?: boolean
  hidesDefault?: boolean
  opacity?: number
}

/** The legend that a service provides for one of its layers, as tables. */
export default function createServiceTables(
  legend: ServiceLegend,
  layer: Layer,
  { alignRight = false, hidesDefault = false, opacity = 1 }: RowOptions = {},
): HTMLTableElement[] {
  const { version = 0, layerDrawingOptions } = layer as OrluneDynamicMapServiceLayer
  const isImage = layer.kind === 'image'
  const renderer = layerDrawingOptions?.[legend.layerId]?.renderer as { type?: string } | undefined
  const entries = getVisibleEntries(legend, {
    version,
    hidesDefault,
    isImageService: isImage,
    rendererType: renderer?.type,
  })
  if (!entries.length) return []
  const rows = entries.map((entry): Row => {
    const { label, width, height } = entry
    const symbol = new Image(width, height)
    symbol.alt = ''
    symbol.src = addToken(getLegendImageUrl(entry, layer, legend.layerId))
    addBackgroundIfPale(symbol)
    symbol.style.opacity = String(opacity)
    // The labels of raster colors are numbers in English notation.
    return {
      symbol,
      label: isImage || legend.layerType === 'Raster Layer' ? toLocalNotation(label ?? '') : label,
    }
  })
  const table = createRowsTable(rows, alignRight)
  // The images of a stretched raster's legend form a continuous ramp.
  const isStretched = isImage && version >= 10.3 && legend.legendType === 'Stretched'
  table.classList.toggle('corvaneLegendStretched', isStretched)
  return [table]
}
