import type FeatureLayer from '../../../layers/FeatureLayer'
import type FeatureTemplate from '../../../layers/FeatureTemplate'
import type FeatureType from '../../../layers/FeatureType'
import type MapSymbol from '../../../symbols/MapSymbol'

/** A class of a layer's renderer: its symbol, label and description, and the value or range that it stands for. */
export interface SymbolInfo {
  symbol: MapSymbol | null
  label?: string
  description?: string
  value?: string | number
  minValue?: number
  maxValue?: number
}

/** What a picker without layers offers. */
export interface FreeItem {
  label: string
  description?: string
  symbol?: MapSymbol | null
}

/** What a cell of the picker shows, and what choosing it means. */
export default interface TemplateItem {
  label: string
  description?: string
  symbol: MapSymbol | null
  legendOverride?: boolean
  layer?: FeatureLayer
  /** The one that the template belongs to. */
  type?: FeatureType
  template?: FeatureTemplate
  /** Of layers without templates. */
  symbolInfo?: SymbolInfo
  item?: FreeItem
  /** The position of the layer, and that of the item among the layer's. */
  index1?: number
  index2?: number
  /** 1 while the layer's symbols are on their way, or nobody would see what is added to it. */
  loadingCell?: 1
  /** What it was made of: the same however often the items are made anew. */
  source: object
}
