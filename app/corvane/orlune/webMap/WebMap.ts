import type { PopupInfo } from '../../controls/popup/PopupInfo'
import type { ExtentJSON } from '../../geometry/Geometry'
import type { FeatureCollectionJSON } from '../../layers/features/description'
import type LabelClassJSON from '../../layers/labels/LabelClassJSON'
import type Layer from '../../layers/layer'
import type { RendererJSON } from '../../renderers/Renderer'
import type { SpatialReferenceJSON } from '../../SpatialReference'

/** What every layer of a web map may say. */
interface LayerEntry {
  id?: string
  title?: string
  url?: string
  itemId?: string
  visibility?: boolean
  opacity?: number
  minScale?: number
  maxScale?: number
  visibleLayers?: number[]
  /** The style of vector tiles. */
  styleUrl?: string
  /** Where the tiles of any other server lie. */
  templateUrl?: string
  /** The layer that was made for it, and the description of its service. */
  layerObject?: Layer
  resourceInfo?: unknown
}

export interface BaseLayerEntry extends LayerEntry {
  /** Such as "OpenStreetMap" or "WebTiledLayer"; none for the services of a portal's own family. */
  type?: string
  layerType?: string
  /** Lies above the operational layers. */
  isReference?: boolean
  copyright?: string
  subDomains?: string[]
  tileInfo?: object
  fullExtent?: ExtentJSON
  initialExtent?: ExtentJSON
  tileServers?: string[]
}

export interface DrawingSettings {
  definitionExpression?: string | null
  drawingInfo?: {
    renderer?: RendererJSON | null
    labelingInfo?: LabelClassJSON[] | null
    showLabels?: boolean
  } | null
  minScale?: number
  maxScale?: number
}

export interface SublayerEntry {
  id: number
  name?: string
  popupInfo?: PopupInfo | null
  disablePopup?: boolean
  layerDefinition?: DrawingSettings | null
  layerUrl?: string | null
  showLegend?: boolean
}

export interface CollectionLayerEntry extends FeatureCollectionJSON {
  id?: string
  title?: string
  visibility?: boolean
  opacity?: number
  showLegend?: boolean
  popupInfo?: PopupInfo | null
  disablePopup?: boolean
  layerObject?: Layer
}

export interface OperationalLayerEntry extends LayerEntry {
  name?: string
  /** Such as "OrluneFeatureLayer"; older web maps leave it to the address. */
  layerType?: string
  type?: string
  mode?: number
  showLegend?: boolean
  popupInfo?: PopupInfo | null
  disablePopup?: boolean
  layerDefinition?: DrawingSettings | null
  /** Settings for the sublayers of a map service. */
  layers?: SublayerEntry[]
  featureCollection?: { layers?: CollectionLayerEntry[]; showLegend?: boolean } | null
  refreshInterval?: number
  timeAnimation?: boolean
  [member: string]: unknown
}

export interface TableEntry {
  id?: string
  title?: string
  url?: string
  popupInfo?: PopupInfo | null
  layerDefinition?: DrawingSettings | null
}

/** The data of a portal's web map item. */
export interface WebMapJSON {
  baseMap?: { title?: string; baseMapLayers?: BaseLayerEntry[] }
  operationalLayers?: OperationalLayerEntry[]
  tables?: TableEntry[]
  bookmarks?: object[]
  /** What tools of old are to do with the map. */
  widgets?: { timeSlider?: { properties?: object } }
  spatialReference?: SpatialReferenceJSON
  initialState?: { viewpoint?: { targetGeometry?: ExtentJSON } }
  applicationProperties?: object
  version?: string
}

export interface ItemJSON {
  id?: string
  title?: string
  type?: string
  /** South-west and north-east in degrees. */
  extent?: [[number, number], [number, number]] | []
  [member: string]: unknown
}
