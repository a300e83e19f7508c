import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import make from 'toolkit/make'
import { noField } from '../RelatedTableChartsConfig'

/** Fills a list with the names of fields. `placeholder` is the text of an additional option for no field. */
export function createFieldList(select: HTMLSelectElement, fields: FieldJSON[], placeholder?: string) {
  const add = (value: string, textContent = value) =>
    select.append(make('option', '', { value, textContent }))
  if (placeholder !== undefined) add(noField, placeholder)
  for (const { name } of fields) add(name)
  return {
    domNode: select,
    getValue: () => select.value,
    /** Adds the stored field if the table no longer has it, so that the setting isn't lost. */
    setValue(name: string): void {
      if (name && ![...select.options].some(({ value }) => value === name)) add(name)
      select.value = name
    },
  }
}
