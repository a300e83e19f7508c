import type { SymbolJSON } from 'corvane/symbols/MapSymbol'

export interface LayerRecord {
  id?: string | null
  /** The layer's title. It identifies the layer if the map has none with this ID. */
  name?: string
  /** The layer's URL. It identifies the layer if the title has changed. */
  url?: string | null
  /** The field whose value related features have in common. */
  queryField?: string | null
  /** The symbol for selected features. */
  selectionSymbol?: SymbolJSON | null
}

export interface CommonField {
  name: string
  alias?: string
}

export default interface BatchConfig extends Record<string, unknown> {
  /** The first of these four options that is true determines how features are selected. */
  selectByShape?: boolean
  selectByFeature?: boolean
  selectByFeatureQuery?: boolean
  selectByQuery?: boolean
  selectByLayer?: LayerRecord
  updateLayers?: LayerRecord[]
  /** The fields that users can edit, in this order. */
  commonFields?: CommonField[]
  /** Whether the layers are visible only while the widget is open. */
  toggleLayersOnOpen?: boolean
}

export type Mode = 'Area' | 'Feature' | 'FeatureQuery' | 'Query'

export function modeOf(config: BatchConfig): Mode {
  const { selectByShape, selectByFeature, selectByFeatureQuery, selectByQuery } = config
  if (selectByShape) return 'Area'
  if (selectByFeature) return 'Feature'
  if (selectByFeatureQuery) return 'FeatureQuery'
  return selectByQuery ? 'Query' : 'Area'
}
