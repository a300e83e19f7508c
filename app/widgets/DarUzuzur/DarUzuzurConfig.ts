import type { SymbolJSON } from 'corvane/symbols/MapSymbol'

export interface EnrichField {
  fieldName: string
  /** The title of the column that it becomes. */
  label: string
}

/** A layer of areas, and what it adds to the places within them. */
export interface EnrichLayer {
  id: string
  label: string
  url: string
  fields: EnrichField[]
}

export default interface DarUzuzurConfig extends Record<string, unknown> {
  enrichLayers: EnrichLayer[]
  SymbolWithin: SymbolJSON
  SymbolOutside: SymbolJSON
  /** The column that says whether a place lies in any area, and what it says. */
  intersectField: string
  valueIn: string
  valueOut: string
  /** What the columns with the places may be called. */
  latFields: string[]
  longFields: string[]
  maxRowCount: number | string
  /** How many places are looked up at once. */
  cacheNumber: number | string
}
