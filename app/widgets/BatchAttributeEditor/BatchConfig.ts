import type { SymbolJSON } from 'corvane/symbols/MapSymbol'

export interface LayerRecord {
  id?: string | null
  /** The layer's title; it counts where the map has no layer of that id. */
  name?: string
  /** Its address, by which it is known again under another title. */
  url?: string | null
  /** Holds what related features have in common. */
  queryField?: string | null
  /** What selected features are drawn with. */
  selectionSymbol?: SymbolJSON | null
}

export interface CommonField {
  name: string
  alias?: string
}

export default interface BatchConfig extends Record<string, unknown> {
  /** The first of these that is true says how features are selected. */
  selectByShape?: boolean
  selectByFeature?: boolean
  selectByFeatureQuery?: boolean
  selectByQuery?: boolean
  selectByLayer?: LayerRecord
  updateLayers?: LayerRecord[]
  /** What can be changed, in this order. */
  commonFields?: CommonField[]
  /** The layers are seen only while the widget is open. */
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
