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

/** An item of a picker without layers. */
export interface CustomItem {
  label: string
  description?: string
  symbol?: MapSymbol | null
}

/** What a cell of the picker shows, and what it stands for. */
export default interface TemplateItem {
  label: string
  description?: string
  symbol: MapSymbol | null
  legendOverride?: boolean
  layer?: FeatureLayer
  /** The feature type that the template belongs to. */
  type?: FeatureType
  template?: FeatureTemplate
  /** The class of the renderer, if the layer has no templates. */
  symbolInfo?: SymbolInfo
  item?: CustomItem
  /** The index of the layer, and that of the item within the layer. */
  index1?: number
  index2?: number
  /** 1 for an item that can't be selected: its symbol is still loading, or its layer isn't visible at this scale. */
  loadingCell?: 1
  /** The object that the item was created from. It identifies the item when all items are created again. */
  source: object
}
