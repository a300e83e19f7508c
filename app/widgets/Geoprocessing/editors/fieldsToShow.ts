import type { PopupField } from 'kesto/controls/PopupConfig'
import type { ShownField } from '../GPWidgetConfig'

/** The selected fields in their order and with their labels, followed by the others. */
export default function fieldsToShow(allFields: PopupField[] = [], selected?: ShownField[]): PopupField[] {
  if (!selected) return allFields
  const others = allFields.filter(({ name }) => !selected.some((field) => field.name === name))
  return [...selected, ...others.map((field) => ({ ...field, visible: false }))]
}
