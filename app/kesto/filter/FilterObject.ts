export type FieldKind = 'string' | 'number' | 'date'

export interface FilterField {
  name: string
  label?: string
  shortType: FieldKind
  type?: string
}

export interface FilterValue {
  isValid?: boolean
  /** A literal, another field of the layer, or one of the field's distinct values. */
  type?: 'value' | 'field' | 'unique'
  /** Days are strings such as "Tue May 03 2016", in the user's time zone. */
  value?: string | number | null
  value1?: string | number | null
  value2?: string | number | null
  label?: string
}

export interface FilterPart {
  fieldObj: FilterField
  operator: string
  valueObj: FilterValue
  /** A question for the user at run time, or an empty string. */
  interactiveObj?: '' | { prompt: string; hint: string }
  caseSensitive?: boolean
  expr?: string
  isInteractive?: boolean
  error?: ParseError
  parts?: undefined
}

export interface FilterSet {
  logicalOperator: 'AND' | 'OR'
  parts: FilterPart[]
  expr?: string
}

/** A filter as configurations store it. */
export interface FilterObject {
  logicalOperator: 'AND' | 'OR'
  parts: (FilterPart | FilterSet)[]
  expr?: string | null
}

export interface ParseError {
  code: 1 | 2 | 3
  msg: string
}

export function isFilterSet(part: FilterPart | FilterSet): part is FilterSet {
  return Array.isArray(part.parts)
}

/** All comparisons, including those in sets. */
export function comparisonsOf({ parts }: Pick<FilterObject, 'parts'>): FilterPart[] {
  return parts.flatMap((part) => (isFilterSet(part) ? part.parts : [part]))
}
