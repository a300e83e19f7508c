import withoutNulls from './imageService/withoutNulls'

export interface DimensionalDefinitionJSON {
  variableName?: string | null
  dimensionName?: string | null
  /** One value for each slice, or a start and an end for each range. */
  values?: (number | [number, number])[]
  isSlice?: boolean
}

/** Picks slices or ranges of one dimension, such as time or depth. */
export default class DimensionalDefinition {
  readonly declaredClass = 'corvane.layers.DimensionalDefinition'
  /** An empty name means every variable. */
  variableName: string | null = null
  /** "StdTime" is time. */
  dimensionName: string | null = null
  values: (number | [number, number])[] = []
  isSlice = false

  constructor(json?: DimensionalDefinitionJSON | null) {
    Object.assign(this, json)
  }

  toJson(): DimensionalDefinitionJSON {
    const { variableName, dimensionName, values, isSlice } = this
    return withoutNulls({ variableName, dimensionName, values, isSlice })
  }
}
