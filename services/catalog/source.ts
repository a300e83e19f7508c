import type Table from '../database/Table'
import type { LayerEntry } from './types'

/** The properties that a layer takes from its table. */
export default function source(
  table: Table,
): Pick<LayerEntry, 'type' | 'table' | 'fields' | 'geometryType' | 'tracking'> {
  const { name, fields, geometryType, tracking } = table
  return { type: geometryType ? 'Feature Layer' : 'Table', table: name, fields, geometryType, tracking }
}
