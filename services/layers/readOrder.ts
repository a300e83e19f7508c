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

export function readOrders(fields: Field[], text: string | undefined): SortEntry[] {
  return splitList(fields, text).map(readSortEntry)
}

/** Sorted by character codes, "Österreich" and "de Bilt" would come after "Zürich". */
export function withCollation({ type }: Field, expression: string): string {
  return type === 'corvaneFieldTypeString' ? `${expression} COLLATE "und-x-icu"` : expression
}

/** Empty values come first in ascending order, and last in descending order. */
export function withDirection(expression: string, descending: boolean): string {
  return `${expression} ${descending ? 'DESC NULLS LAST' : 'ASC NULLS FIRST'}`
}
