import type InfoTemplate from 'corvane/InfoTemplate'
import type Layer from 'corvane/layers/layer'
import type LayerInfo from './LayerInfo'
import type LayerInfoForMapService from './LayerInfoForMapService'
import type LayerInfoForWMS from './LayerInfoForWMS'

/** A placeholder for a layer that hasn't been requested yet. */
export interface Placeholder {
  empty: true
  url?: string
  id?: string
  type?: string
  declaredClass?: string
  featureCollectionData?: object
  [member: string]: unknown
}

export type LayerObject = Layer | Placeholder

export interface CollectionEntry {
  id?: string
  layerObject?: Layer
  showLegend?: boolean
  visibility?: boolean
}

export interface SublayerSettings {
  id: number
  popupInfo?: object | null
  layerDefinition?: { definitionExpression?: string }
  showLegend?: boolean
}

/** What a layer info is created from: an operational layer of the web map, or a similar record. */
export interface OperLayer {
  layerObject?: LayerObject
  title?: string
  id?: string
  url?: string
  /** The portal item that the layer was added from. */
  itemId?: string
  parentLayerInfo?: LayerInfo | null
  selfType?: string
  featureCollection?: { layers: CollectionEntry[]; showLegend?: boolean }
  collection?: { layerInfo: LayerInfo }
  mapService?: { layerInfo: LayerInfoForMapService; subId: number }
  subLayers?: OperLayer[]
  wms?: { layerInfo: LayerInfoForWMS; subId: string; wmsLayerInfo: { legendURL?: string | null } }
  showLegend?: boolean
  visibleLayers?: (number | string)[]
  layers?: SublayerSettings[]
  popupInfo?: object | null
  layerDefinition?: { definitionExpression?: string }
  options?: Record<string, unknown>
  /** A table whose data is in the page, in the form of a feature collection's layer. */
  featureCollectionData?: object
  timeAnimation?: boolean
}

export interface LayerOption {
  visible: boolean
}

export type LayerOptions = Record<string, LayerOption | undefined>

/** What a layer info gets in addition to its record and its map. */
export interface LayerInfoOptions {
  layerOptions?: LayerOptions | null
  /** Creates the info of a sublayer, for the same map. */
  create?: (operLayer: OperLayer) => LayerInfo
}

export interface PopupControl {
  enablePopup?: boolean
  infoTemplate?: InfoTemplate | null
  infoTemplates?: Record<string, { infoTemplate: InfoTemplate; layerUrl?: string | null } | undefined> | null
}

export interface SupportTableInfo {
  isSupportedLayer: boolean
  isSupportQuery: boolean
  layerType: string | null
  otherReasonCanNotSupport?: boolean
}

export function isPlaceholder(layer: LayerObject | undefined): layer is Placeholder {
  return !!layer && 'empty' in layer && layer.empty === true
}
