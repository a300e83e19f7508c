/*
 * Turns a renderer's symbols into legend rows, while the caller's draw function makes the
 * pictures. A simple renderer gives one row, class breaks give one per class in reverse order, and
 * unique values give one per distinct label. If the layer is editable, the first two lookups that
 * apply to simple and unique-value renderers also pass draw an editing template.
 */
import type FeatureLayer from '../../layers/FeatureLayer'
import numberUtils from '../../numberUtils'
import type ClassBreaksRenderer from '../../renderers/ClassBreaksRenderer'
import type SimpleRenderer from '../../renderers/SimpleRenderer'
import type UniqueValueRenderer from '../../renderers/UniqueValueRenderer'
import type MapSymbol from '../../symbols/MapSymbol'
import type { Row } from './rowsTable'

export type SymbolRenderer = SimpleRenderer | UniqueValueRenderer | ClassBreaksRenderer
export type Draw = (symbol: MapSymbol | null, template?: { drawingTool: string } | null) => Element | null

/** One symbol for all values, whose look follows the data. */
export function isUnclassed(renderer: SymbolRenderer): boolean {
  return renderer.type === 'classBreaks' && renderer.infos.length === 1 && renderer.hasVisualVariables()
}

/** A row for each symbol that a renderer tells features apart by. */
export default function classRows(renderer: SymbolRenderer, layer: Partial<FeatureLayer>, draw: Draw): Row[] {
  const isEditable = layer.isEditable?.()
  if (renderer.type === 'simple') {
    const template = isEditable ? layer.templates?.[0] : null
    return [{ symbol: draw(renderer.symbol, template), label: renderer.label }]
  }
  if (renderer.type === 'classBreaks')
    return renderer.infos
      .map(({ symbol, label, minValue, maxValue }) => {
        // A class from 0 to 10 without a label reads like "0 - 10", with both numbers formatted.
        const range = [minValue, maxValue].map((value) => numberUtils.format(value)).join(' - ')
        return { symbol: draw(symbol), label: label ?? (isUnclassed(renderer) ? '' : range) }
      })
      .reverse()

  // A Map keeps insertion order, so rows follow the renderer, and the first value with a label
  // supplies the symbol.
  const rows = new Map<string, Row>()
  for (const { value, label: given, symbol } of renderer.infos) {
    const label = given ?? String(value)
    // Values that share a name are one thing to the reader.
    if (rows.has(label)) continue
    // Both sides are compared as text, so a type with the ID 1 matches the value "1".
    const type = isEditable ? layer.types?.find(({ id }) => String(id) === String(value)) : null
    rows.set(label, { symbol: draw(symbol, type?.templates[0]), label })
  }
  return [...rows.values()]
}
