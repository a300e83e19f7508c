import type Layer from 'corvane/layers/layer'

type LayerClass = new (url: string, options: Record<string, unknown>) => Layer

/** The layers that a configured list may name by type. */
const classes: Record<string, () => Promise<{ default: unknown }>> = {
  '2D_tiled': () => import('corvane/layers/OrluneTiledMapServiceLayer'),
  '2D_dynamic': () => import('corvane/layers/OrluneDynamicMapServiceLayer'),
  '2D_image': () => import('corvane/layers/OrluneImageServiceLayer'),
  '2D_feature': () => import('corvane/layers/FeatureLayer'),
  '2D_rss': () => import('corvane/layers/GeoRSSLayer'),
  '2D_kml': () => import('corvane/layers/KMLLayer'),
  '2D_webTiled': () => import('corvane/layers/WebTiledLayer'),
  '2D_wms': () => import('corvane/layers/WMSLayer'),
  '2D_wmts': () => import('corvane/layers/WMTSLayer'),
}

export async function loadLayerClass(key: string): Promise<LayerClass | undefined> {
  return Object.hasOwn(classes, key) ? ((await classes[key]!()).default as LayerClass) : undefined
}
