import type { LayerEntry } from '../catalog/types'
import type { Field } from '../database/Table'

/** A column that a tool works with. */
export interface Column extends Field {
  /** The name that the field has in requests and results. */
  outside?: string
}

/** A table that a tool reads or has made: a layer like any other, with a key that counts from 1 on. */
export default interface Sheet extends LayerEntry {
  table: string
  fields: Column[]
  /** How many records it has. */
  count: number
}
