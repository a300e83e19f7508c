import type { PopupField } from 'kesto/controls/PopupConfig'
import type { ShownField } from '../GPWidgetConfig'

/** The fields that were chosen, in their order and with their names; after them those that weren't. */
export default function fieldsToShow(described: PopupField[] = [], chosen?: ShownField[]): PopupField[] {
  if (!chosen) return described
  const left = described.filter(({ name }) => !chosen.some((field) => field.name === name))
  return [...chosen, ...left.map((field) => ({ ...field, visible: false }))]
}
