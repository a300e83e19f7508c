import type GeoRSSLayer from '../../layers/GeoRSSLayer'
import type KMLLayer from '../../layers/KMLLayer'
import type Layer from '../../layers/layer'
import type RasterLayer from '../../layers/RasterLayer'
import type CorvaneMap from '../../map'

/** One layer of a legend, and how it shows there. */
export interface LegendLayerInfo {
  layer: Layer
  title?: string
  /** False leaves out the symbol of all other values. */
  defaultSymbol?: boolean
  /** Ids of sublayers to leave out, with all below them; of a feed, those of its feature layers. */
  hideLayers?: (number | string)[]
  /** Shows beside the mouse on the layer's symbols. */
  hoverLabel?: string
  /** By sublayer id. */
  hoverLabels?: Record<number, string>
}

const supported = [
  'OrluneDynamicMapServiceLayer',
  'OrluneImageServiceLayer',
  'OrluneImageServiceVectorLayer',
  'RasterLayer',
  'OrluneTiledMapServiceLayer',
  'FeatureLayer',
  'StreamLayer',
  'KMLLayer',
  'GeoRSSLayer',
  'WMSLayer',
  'CSVLayer',
]

export function isSupported(layer: Layer | undefined): layer is Layer {
  const name = layer?.declaredClass.replace('corvane.layers.', '') ?? ''
  // Image services tell their legends from version 10.2 on.
  const isTooOld = isImageService(layer) && (layer as { version?: number }).version! < 10.2
  // What a filter of the page's own makes of the values, no service knows.
  const isFiltered = name === 'RasterLayer' && !!(layer as RasterLayer).pixelFilter
  return supported.includes(name) && !(layer!.loaded && isTooOld) && !isFiltered
}

export function isImageService(layer: Layer | undefined): boolean {
  return /\.(OrluneImageService|Raster)Layer$/.test(layer?.declaredClass ?? '')
}

/** The layers of a map that a legend can show, the bottom one first. */
export function layersOf({ layers }: CorvaneMap): Layer[] {
  const parts = new Set(layers.flatMap((layer) => partsOf(layer) ?? []))
  return layers.filter(isSupported).filter((layer) => !parts.has(layer))
}

/** The layers that hold the features of a document or a feed; null for any other layer. */
export function partsOf(layer: Layer): Layer[] | null {
  if (layer.declaredClass === 'corvane.layers.KMLLayer') return (layer as KMLLayer).getLayers()
  if (layer.declaredClass === 'corvane.layers.GeoRSSLayer') return (layer as GeoRSSLayer).getFeatureLayers()
  return null
}
