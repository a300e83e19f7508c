import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import { drawSymbol } from 'corvane/symbols/preview'
import '../css/legend.css'

export interface LegendEntry {
  label: string
  url?: string
  imageData?: string
  contentType?: string
}

export interface ServiceLegend {
  layerId: number
  legend: LegendEntry[]
}

/** A service sends its swatches in the answer, or tells where they lie. */
export function legendImage({ url = '', imageData, contentType }: LegendEntry): HTMLImageElement {
  const src = imageData ? `data:${contentType};base64,${imageData}` : url
  return Object.assign(new Image(), { src, alt: '', className: 'legend-symbol-image' })
}

/** A table of swatches with their labels. */
export function legendTable(rows: { symbol: Element | null; label: string }[]): HTMLTableElement {
  const table = Object.assign(document.createElement('table'), { className: 'legend-table' })
  for (const { symbol, label } of rows) {
    const line = table.insertRow()
    line.className = 'legend-tr'
    const symbolCell = Object.assign(line.insertCell(), { className: 'legend-symbol-td' })
    if (symbol) symbolCell.append(symbol)
    const labelCell = Object.assign(line.insertCell(), { className: 'legend-label-td' })
    labelCell.textContent = label || ' '
  }
  return table
}

interface RendererLike {
  type?: string
  symbol?: MapSymbol | null
  defaultSymbol?: MapSymbol | null
  defaultLabel?: string
  label?: string
  infos?: { symbol: MapSymbol | null; label?: string; value?: unknown; maxValue?: unknown }[]
}

/** What a layer that the page draws itself looks like, by its renderer. */
export function drawLayerLegend(layer: FeatureLayer, node: HTMLElement): void {
  const renderer = layer.renderer as RendererLike | null | undefined
  if (!renderer) return
  const rows = renderer.infos
    ? renderer.infos.map(({ symbol, label, value, maxValue }) => ({
        symbol,
        label: label || String(value ?? maxValue ?? ''),
      }))
    : [{ symbol: renderer.symbol ?? null, label: renderer.label ?? '' }]
  if (renderer.infos && renderer.defaultSymbol) {
    rows.push({ symbol: renderer.defaultSymbol, label: renderer.defaultLabel ?? '' })
  }
  node.append(legendTable(rows.map(({ symbol, label }) => ({ symbol: symbol && drawSymbol(symbol), label }))))
}
