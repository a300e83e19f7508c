import type { PopupInfo } from '../../controls/popup/PopupInfo'
import type { ExtentJSON } from '../../geometry/Geometry'
import type { FeatureCollectionJSON } from '../../layers/features/description'
import type LabelClassJSON from '../../layers/labels/LabelClassJSON'
import type Layer from '../../layers/layer'
import type { RendererJSON } from '../../renderers/Renderer'
import type { SpatialReferenceJSON } from '../../SpatialReference'

/** Settings that every layer of a web map can have. */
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
  /** The URL of a vector tile style. */
  styleUrl?: string
  /** The URL template for tiles from any other server. */
  templateUrl?: string
  /** The layer that was created for this entry, and the description of its service. */
  layerObject?: Layer
  resourceInfo?: unknown
}

export interface BaseLayerEntry extends LayerEntry {
  /** Such as "OpenStreetMap" or "WebTiledLayer". The portal's own types of services have none. */
  type?: string
  layerType?: string
  /** Whether it is above the operational layers. */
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
  /** Such as "OrluneFeatureLayer". In older web maps, only the URL shows the type. */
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
  /** Settings for tools of older applications. */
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
  /** The southwest and northeast corners, in degrees. */
  extent?: [[number, number], [number, number]] | []
  [member: string]: unknown
}
