import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import make from 'toolkit/make'
import { noField } from '../RelatedTableChartsConfig'

/** Lets a list choose a field by its name; with a text for it, also none. */
export function offerFields(select: HTMLSelectElement, fields: FieldJSON[], none?: string) {
  const add = (value: string, textContent = value) =>
    select.append(make('option', '', { value, textContent }))
  if (none !== undefined) add(noField, none)
  for (const { name } of fields) add(name)
  return {
    domNode: select,
    getValue: () => select.value,
    /** A field that the table had once isn't lost. */
    setValue(name: string): void {
      if (name && ![...select.options].some(({ value }) => value === name)) add(name)
      select.value = name
    },
  }
}
