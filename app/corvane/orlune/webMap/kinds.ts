import type Layer from '../../layers/layer'

type LayerClass = new (url: string, options: Record<string, unknown>) => Layer

/** A kind of layer is known by its file, and read when a map has such a layer. */
const files = import.meta.glob<{ default: LayerClass }>([
  '../../layers/*Layer.ts',
  '../../virtualearth/VETiledLayer.ts',
])

/** What web maps call the kinds; those that aren't listed are called as their class is. */
const names: Record<string, string> = {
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
  // In lists of layers that an application has in the place of a web map.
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
  return Object.keys(files).find((file) => file.endsWith(`/${names[kind] ?? kind}.ts`))
}

/** Whether there is a class for a kind of layer. */
export const isKnown = (kind: string): boolean => !!pathOf(kind)

/** The class of a kind of layer. */
export default async function classOf(kind: string): Promise<LayerClass> {
  const path = pathOf(kind)
  if (!path) throw new Error(`Layers of the kind "${kind}" can't be shown.`)
  return (await files[path]!()).default
}

/** The kind that an entry names, or that its address tells. */
export function kindOf({ url = '', layerType, type }: { url?: string; layerType?: string; type?: string }) {
  const address = url.replace(/\?.*$/, '')
  if (layerType || type) return (layerType || type)!
  if (/\/(Feature|Map)Server\/\d+\/?$/i.test(address)) return 'OrluneFeatureLayer'
  if (/\/MapServer\/?$/i.test(address)) return 'OrluneMapServiceLayer'
  if (/\/ImageServer\/?$/i.test(address)) return 'OrluneImageServiceLayer'
  if (/\/VectorTileServer\/?$/i.test(address)) return 'VectorTileLayer'
  if (/\/WMSServer\/?$/i.test(address)) return 'WMS'
  return /\.km[lz]$/i.test(address) ? 'KML' : 'unknown'
}
