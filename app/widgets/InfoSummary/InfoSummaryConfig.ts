import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type { RendererJSON } from 'corvane/renderers/Renderer'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'

/** How a layer is drawn while the panel is open, and which picture stands for it there. */
export interface SymbolData {
  /** "LayerSymbol": as the layer draws itself. */
  symbolType?: 'LayerSymbol' | 'CorvaneSymbol' | 'CustomSymbol'
  symbol?: SymbolJSON | null
  /** "custom": in the theme's colour. */
  clusterSymbol?: 'custom' | SymbolJSON | null
  clusteringEnabled?: boolean
  /** The layer's symbol as a plain record, or the markup of a picture. */
  icon?: IconRecord | string | null
  clusterType?: 'ThemeCluster' | 'CustomCluster' | null
  iconType?: 'LayerIcon' | 'CustomIcon'
  renderer?: RendererJSON | null
  /** The icon's address, or the markup of a drawing. */
  s?: string | null
  userDefinedSymbol?: boolean
  layerId?: string
}

/** A symbol as it comes out of JSON, whether it went in as the services' record or as an object. */
export type IconRecord = Record<string, unknown>

/** A layer that the panel lists. */
export interface LayerRecord {
  /** Its title. */
  layer: string
  label: string
  refresh?: boolean
  url?: string
  type?: string
  /** In the web map, or in its layer model. */
  id: string
  symbolData?: SymbolData
  geometryType?: string | null
  /** The portal's item that a collection is read from. */
  itemId?: string
  parentLayerID?: string
  renderer?: RendererJSON | null
  drawingInfo?: object | null
  fields?: object[]
  oidFieldName?: object
  subLayerId?: number
  infoTemplate?: { info?: PopupInfo } | null
  /** Drawings of the icon, for the panel and for the legend of its clusters. */
  panelImageData?: string
  imageData?: string
}

export default interface InfoSummaryConfig extends Record<string, unknown> {
  layerInfos?: LayerRecord[]
  mainPanelText?: string
  mainPanelIcon?: string
  /** Minutes, in digits. */
  refreshInterval?: string
  refreshEnabled?: boolean
  displayPanelIcon?: boolean
}
