import { findFieldByName } from '../../rules/where/readClause'
import readSortEntry, { type SortEntry } from '../../rules/where/readSortEntry'
import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type { Field } from '../database/Table'
import { findField, splitList } from './parameters'

/** Converts a text such as "POPULATION DESC, NAME" to an SQL order that is the same on every page of results. */
export function readOrder({ fields = [] }: LayerEntry, text: string | undefined): string {
  return [
    ...readOrders(fields, text).map(({ name, descending }) => {
      const field = findField(fields, name, 'orderByFields')
      return withDirection(withCollation(field, quote(field.name)), descending)
    }),
    '"OBJECTID"',
  ].join(', ')
}

/** The entries of a sort order, for results that may have other fields than the layer. */
export function readOrders(
  layerFields: Field[],
  text: string | undefined,
  fields: Field[] = layerFields,
): SortEntry[] {
  return splitList(layerFields, text).map((entry) => {
    const order = readSortEntry(entry)
    // "Item desc" can be the name of a field.
    const isName = !findFieldByName(fields, order.name) && findFieldByName(fields, entry)
    return isName ? { name: entry, descending: false } : order
  })
}

/** Sorted by character codes, "Österreich" and "de Bilt" would come after "Zürich". */
export function withCollation({ type }: Field, expression: string): string {
  return type === 'corvaneFieldTypeString' ? `${expression} COLLATE "und-x-icu"` : expression
}

/** Empty values come first in ascending order, and last in descending order. */
export function withDirection(expression: string, descending: boolean): string {
  return `${expression} ${descending ? 'DESC NULLS LAST' : 'ASC NULLS FIRST'}`
}
