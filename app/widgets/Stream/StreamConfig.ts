import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { FilterObject } from 'kesto/filter/FilterObject'

/** A filter that users can select for a layer. */
export interface FilterEntry extends Record<string, unknown> {
  /** Whether this is the layer's own filter from the web map. `definitionExpression` then contains its SQL. */
  inherited: boolean
  definitionExpression: string
  /** HTML, which is sanitized. */
  name: string
  filterInfo: FilterObject | null
}

/** What users can do with a stream layer. */
export interface StreamLayerEntry extends Record<string, unknown> {
  layerId: string
  layerName: string
  /** The layer's title and URL in the web map. */
  title?: string
  url?: string
  startStop: boolean
  clear: boolean
  drawPrevious: boolean
  spatialFilter: boolean
  mapExtentFilter: boolean
  drawExtentFilter: boolean
  attrFilter: boolean
  filterList?: FilterEntry[]
  /** The symbol of an area while the user draws it. Afterward, only its outline stays. */
  drawSymbol?: SymbolJSON
}

export interface StreamConfig extends Record<string, unknown> {
  streamLayers?: StreamLayerEntry[]
}
