import type { LayerEntry } from '../catalog/types'
import type { Field } from '../database/Table'

/** A column that a tool works with. */
export interface Column extends Field {
  /** The name that the field has in requests and results. */
  publicName?: string
  /** The name that it has in the layer that was read. Requests refer to it by this name. */
  sourceName?: string
  /** Whether it has another type in the layer that was read, such as GUID. Such a field doesn't name the records. */
  isConverted?: boolean
}

/** A table that a tool reads or creates. It is a layer like any other, with keys that count from 1. */
export default interface AnalysisTable extends LayerEntry {
  table: string
  fields: Column[]
  /** How many records it has. */
  count: number
}
