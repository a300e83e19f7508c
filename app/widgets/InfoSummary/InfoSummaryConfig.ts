import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type { RendererJSON } from 'corvane/renderers/Renderer'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'

/** How a layer is drawn while the panel is open, and its icon in the panel. */
export interface SymbolData {
  /** "LayerSymbol" keeps the layer's own symbols. */
  symbolType?: 'LayerSymbol' | 'CorvaneSymbol' | 'CustomSymbol'
  symbol?: SymbolJSON | null
  /** "custom" stands for the theme's color. */
  clusterSymbol?: 'custom' | SymbolJSON | null
  clusteringEnabled?: boolean
  /** The layer's symbol as a plain record, or the HTML of an image. */
  icon?: IconRecord | string | null
  clusterType?: 'ThemeCluster' | 'CustomCluster' | null
  iconType?: 'LayerIcon' | 'CustomIcon'
  renderer?: RendererJSON | null
  /** The icon's URL, or the HTML of a drawing. */
  s?: string | null
  userDefinedSymbol?: boolean
  layerId?: string
}

/** A symbol that was read from JSON. It was stored either as a service's record or as an object. */
export type IconRecord = Record<string, unknown>

/** A layer that the panel lists. */
export interface LayerRecord {
  /** The layer's title. */
  layer: string
  label: string
  refresh?: boolean
  url?: string
  type?: string
  /** The ID in the web map, or in its layer model. */
  id: string
  symbolData?: SymbolData
  geometryType?: string | null
  /** The portal item that a feature collection is read from. */
  itemId?: string
  parentLayerID?: string
  renderer?: RendererJSON | null
  drawingInfo?: object | null
  fields?: object[]
  oidFieldName?: object
  subLayerId?: number
  infoTemplate?: { info?: PopupInfo } | null
  /** The HTML of the icon: for the panel, and for the legend of its clusters. */
  panelImageData?: string
  imageData?: string
}

export default interface InfoSummaryConfig extends Record<string, unknown> {
  layerInfos?: LayerRecord[]
  mainPanelText?: string
  mainPanelIcon?: string
  /** Minutes, as text. */
  refreshInterval?: string
  refreshEnabled?: boolean
  displayPanelIcon?: boolean
}
