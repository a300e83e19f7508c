import Extent from '../geometry/Extent'
import type { ExtentJSON } from '../geometry/Geometry'
import readDescription from '../readDescription'
import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import { withoutQuery } from '../urlUtils'
import LayerInfo, { type LayerInfoJSON } from './LayerInfo'
import type Layer from './layer'
import TileInfo, { type TileInfoJSON } from './TileInfo'
import TimeInfo, { type TimeInfoJSON } from './TimeInfo'

/** A map service's description of itself. */
export interface MapServiceJSON {
  currentVersion?: number
  mapName?: string
  description?: string
  serviceDescription?: string
  copyrightText?: string
  capabilities?: string
  units?: string
  spatialReference?: SpatialReferenceJSON
  initialExtent?: ExtentJSON
  fullExtent?: ExtentJSON
  layers?: LayerInfoJSON[]
  tables?: { id: number; name: string }[]
  timeInfo?: TimeInfoJSON | null
  tileInfo?: TileInfoJSON | null
  singleFusedMapCache?: boolean
  supportsDynamicLayers?: boolean
  supportedImageFormatTypes?: string
  maxRecordCount?: number
  maxImageWidth?: number
  maxImageHeight?: number
  minScale?: number
  maxScale?: number
}

/** What both types of map service layers read from the service. */
export interface MapService {
  version: number
  description: string
  capabilities: string
  units: string
  maxRecordCount: number
  layerInfos: LayerInfo[]
  /** The service's original description. */
  resourceInfo: MapServiceJSON | null
}

export const serviceDefaults: MapService = {
  version: 0,
  description: '',
  capabilities: '',
  units: '',
  maxRecordCount: 0,
  layerInfos: [],
  resourceInfo: null,
}

export async function readMapService(url: string): Promise<MapServiceJSON> {
  const json = await readDescription<MapServiceJSON>(url)
  if (!json || typeof json !== 'object' || !Array.isArray(json.layers))
    throw new Error(`There is no map service at ${withoutQuery(url)}.`)
  return json
}

/** Returns a known description at once, so that the layer has loaded when its constructor returns. */
export function loadDescription(
  url: string,
  resourceInfo: MapServiceJSON | string | null | undefined,
): MapServiceJSON | Promise<MapServiceJSON> {
  if (!resourceInfo) return readMapService(url)
  return typeof resourceInfo === 'string' ? (JSON.parse(resourceInfo) as MapServiceJSON) : resourceInfo
}

export function applyDescription(layer: Layer & MapService, json: MapServiceJSON): void {
  layer.resourceInfo = json
  layer.version = json.currentVersion ?? 0
  layer.description = json.description || json.serviceDescription || ''
  layer.copyright ||= json.copyrightText ?? ''
  layer.capabilities = json.capabilities ?? ''
  layer.units = json.units ?? ''
  layer.maxRecordCount = json.maxRecordCount ?? 0
  layer.layerInfos = (json.layers ?? []).map((info) => new LayerInfo(info))
  layer.timeInfo = json.timeInfo ? new TimeInfo(json.timeInfo) : null
  const reference =
    json.spatialReference ?? json.tileInfo?.spatialReference ?? json.fullExtent?.spatialReference
  layer.spatialReference = reference ? new SpatialReference(reference) : null
  layer.initialExtent = json.initialExtent ? new Extent(json.initialExtent) : null
  layer.fullExtent = json.fullExtent ? new Extent(json.fullExtent) : null
  layer.tileInfo = json.tileInfo ? new TileInfo(json.tileInfo) : null
  // A scale range in the layer's options takes precedence.
  if (!layer.minScale && !layer.maxScale) {
    layer.minScale = json.minScale ?? 0
    layer.maxScale = json.maxScale ?? 0
  }
}
