import type { SymbolJSON } from 'corvane/symbols/MapSymbol'

export interface EnrichField {
  fieldName: string
  /** The title of the added column. */
  label: string
}

/** A layer of areas, and the fields that it adds to the points within them. */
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
  /** The column that says whether a point is within any area, and its two possible values. */
  intersectField: string
  valueIn: string
  valueOut: string
  /** Known titles for the columns with the coordinates. */
  latFields: string[]
  longFields: string[]
  maxRowCount: number | string
  /** The number of points in each request. */
  cacheNumber: number | string
}
