import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { FilterObject } from 'kesto/filter/FilterObject'

/** One of the filters that are offered for a layer. */
export interface FilterEntry extends Record<string, unknown> {
  /** Whether it was made from the filter that the layer had in its web map, which `definitionExpression` keeps. */
  inherited: boolean
  definitionExpression: string
  /** Markup; it is sanitised. */
  name: string
  filterInfo: FilterObject | null
}

/** What is offered for one stream layer. */
export interface StreamLayerEntry extends Record<string, unknown> {
  layerId: string
  layerName: string
  /** What the web map calls it, and its address. */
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
  /** How an area looks while it is drawn; its outline stays. */
  drawSymbol?: SymbolJSON
}

export interface StreamConfig extends Record<string, unknown> {
  streamLayers?: StreamLayerEntry[]
}
