import type FeatureLayer from '../../layers/FeatureLayer'
import fieldText, { numberTexts } from '../../layers/fieldText'
import type ClassBreaksRenderer from '../../renderers/ClassBreaksRenderer'
import type SimpleRenderer from '../../renderers/SimpleRenderer'
import type UniqueValueRenderer from '../../renderers/UniqueValueRenderer'
import type MapSymbol from '../../symbols/MapSymbol'
import type { Row } from './rowsTable'

export type SymbolRenderer = SimpleRenderer | UniqueValueRenderer | ClassBreaksRenderer
export type Draw = (symbol: MapSymbol | null, template?: { drawingTool: string } | null) => Element | null

/** Whether a renderer has a single class, whose symbol is varied by visual variables. */
export function isUnclassed(renderer: SymbolRenderer): boolean {
  return renderer.type === 'classBreaks' && renderer.infos.length === 1 && renderer.hasVisualVariables()
}

/** A row for each class of a renderer, or for its only symbol. */
export default function createClassRows(
  renderer: SymbolRenderer,
  layer: Partial<FeatureLayer>,
  draw: Draw,
): Row[] {
  const isEditable = layer.isEditable?.()
  if (renderer.type === 'simple') {
    const template = isEditable ? layer.templates?.[0] : null
    return [{ symbol: draw(renderer.symbol, template), label: renderer.label }]
  }
  const labels = getClassLabels(renderer, layer)
  if (renderer.type === 'classBreaks')
    return renderer.infos
      .map(({ symbol }, index) => ({ symbol: draw(symbol), label: labels[index] }))
      .reverse()

  const rows = new Map<string, Row>()
  for (const [index, { value, symbol }] of renderer.infos.entries()) {
    const label = labels[index]!
    // Show values with the same label only once.
    if (rows.has(label)) continue
    const type = isEditable ? layer.types?.find(({ id }) => String(id) === String(value)) : null
    rows.set(label, { symbol: draw(symbol, type?.templates[0]), label })
  }
  return [...rows.values()]
}

/** The labels of a renderer's classes, in its order. Classes without a label are named after their values. */
export function getClassLabels(
  renderer: UniqueValueRenderer | ClassBreaksRenderer,
  layer: Partial<FeatureLayer>,
): string[] {
  if (renderer.type === 'uniqueValue')
    return renderer.infos.map(({ value, label }) => label ?? getValueLabel(renderer, value, layer))
  const texts = numberTexts(renderer.infos.flatMap(({ minValue, maxValue }) => [minValue, maxValue]))
  const isRange = !isUnclassed(renderer)
  return renderer.infos.map(
    ({ label }, index) => label ?? (isRange ? texts.slice(2 * index, 2 * index + 2).join(' - ') : ''),
  )
}

/** The name of a coded value, or the value itself if it combines several fields. */
function getValueLabel(
  { attributeField: field, attributeField2 }: UniqueValueRenderer,
  value: string | number,
  layer: Partial<FeatureLayer>,
): string {
  const isSingle = typeof field === 'string' && !attributeField2
  return (isSingle && fieldText({ [field]: value }, field, layer)) || String(value)
}
