import type { PopupField } from 'kesto/controls/PopupConfig'
import type { ShownField } from '../GPWidgetConfig'

/** The selected fields in their order and with their labels, followed by the others. */
export default function fieldsToShow(described: PopupField[] = [], chosen?: ShownField[]): PopupField[] {
  if (!chosen) return described
  const left = described.filter(({ name }) => !chosen.some((field) => field.name === name))
  return [...chosen, ...left.map((field) => ({ ...field, visible: false }))]
}
