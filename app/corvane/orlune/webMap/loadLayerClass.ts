import type Layer from '../../layers/layer'

type LayerClass = new (url: string, options: Record<string, unknown>) => Layer

/** The files of all layer types. Each one only loads when a map has such a layer. */
const files = import.meta.glob<{ default: LayerClass }>([
  '../../layers/*Layer.ts',
  '../../virtualearth/VETiledLayer.ts',
])

/** Class names for the types in web maps. A type that isn't listed has the same name as its class. */
const classNames: Record<string, string> = {
  OrluneMapServiceLayer: 'OrluneDynamicMapServiceLayer',
  OrluneFeatureLayer: 'FeatureLayer',
  OrluneStreamLayer: 'StreamLayer',
  OpenStreetMap: 'OpenStreetMapLayer',
  GeoRSS: 'GeoRSSLayer',
  KML: 'KMLLayer',
  WMS: 'WMSLayer',
  WebTiledLayer: 'WebTiledLayer',
  CSV: 'CSVLayer',
  BingMapsAerial: 'VETiledLayer',
  BingMapsRoad: 'VETiledLayer',
  BingMapsHybrid: 'VETiledLayer',
  // Used by applications that list their layers instead of using a web map.
  '2D_tiled': 'OrluneTiledMapServiceLayer',
  '2D_dynamic': 'OrluneDynamicMapServiceLayer',
  '2D_image': 'OrluneImageServiceLayer',
  '2D_feature': 'FeatureLayer',
  '2D_rss': 'GeoRSSLayer',
  '2D_kml': 'KMLLayer',
  '2D_webTiled': 'WebTiledLayer',
  '2D_wms': 'WMSLayer',
  '2D_wmts': 'WMTSLayer',
}

function pathOf(kind: string): string | undefined {
  return Object.keys(files).find((file) => file.endsWith(`/${classNames[kind] ?? kind}.ts`))
}

/** Whether there is a class for a type of layer. */
export const isSupported = (kind: string): boolean => !!pathOf(kind)

export default async function loadLayerClass(kind: string): Promise<LayerClass> {
  const path = pathOf(kind)
  if (!path) throw new Error(`Layers of the kind "${kind}" can't be shown.`)
  return (await files[path]!()).default
}

/** The type that an entry specifies, or else the one that its URL suggests. */
export function getLayerType({
  url = '',
  layerType,
  type,
}: {
  url?: string
  layerType?: string
  type?: string
}) {
  const urlPath = url.replace(/\?.*$/, '')
  if (layerType || type) return (layerType || type)!
  if (/\/(Feature|Map)Server\/\d+\/?$/i.test(urlPath)) return 'OrluneFeatureLayer'
  if (/\/MapServer\/?$/i.test(urlPath)) return 'OrluneMapServiceLayer'
  if (/\/ImageServer\/?$/i.test(urlPath)) return 'OrluneImageServiceLayer'
  if (/\/VectorTileServer\/?$/i.test(urlPath)) return 'VectorTileLayer'
  if (/\/WMSServer\/?$/i.test(urlPath)) return 'WMS'
  return /\.km[lz]$/i.test(urlPath) ? 'KML' : 'unknown'
}
