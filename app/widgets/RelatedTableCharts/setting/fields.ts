import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import make from 'toolkit/make'
import { noField } from '../RelatedTableChartsConfig'

/** Fills a list with the names of fields. `none` is the text of an additional option for no field. */
export function offerFields(select: HTMLSelectElement, fields: FieldJSON[], none?: string) {
  const add = (value: string, textContent = value) =>
    select.append(make('option', '', { value, textContent }))
  if (none !== undefined) add(noField, none)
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
