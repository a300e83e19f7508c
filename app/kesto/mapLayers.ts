import type Layer from 'corvane/layers/layer'
import classOf from 'corvane/orlune/webMap/kinds'

type LayerClass = new (url: string, options: Record<string, unknown>) => Layer

/** The kinds of layers that a configured list may name. */
const kinds: Record<string, string> = {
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

export async function loadLayerClass(key: string): Promise<LayerClass | undefined> {
  return Object.hasOwn(kinds, key) ? classOf(kinds[key]!) : undefined
}
