import type { LayerEntry } from '../catalog/types'
import type { Field } from '../database/Table'

/** A table that a tool reads or has made: a layer like any other, with a key that counts from 1 on. */
export default interface Sheet extends LayerEntry {
  table: string
  fields: Field[]
  /** How many records it has. */
  count: number
}
