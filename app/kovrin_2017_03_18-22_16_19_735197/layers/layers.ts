import GeoJSON from 'ol/format/GeoJSON'
import Group from 'ol/layer/Group'
import Tile from 'ol/layer/Tile'
import VectorImage from 'ol/layer/VectorImage'
import { createTransformFromCoordinateTransform } from 'ol/proj'
import OSM, { ATTRIBUTION } from 'ol/source/OSM'
import TileWMS from 'ol/source/TileWMS'
import Vector from 'ol/source/Vector'
import settings from '../settings'
import { style_Watches0 } from '../styles/Watches0_style'
import reportImageErrors from './reportImageErrors'

const credit = document.createElement('a')
credit.textContent = 'kovrin'
if (settings.project) credit.href = settings.project
const copyright = document.createElement('span')
copyright.textContent = settings.copyright ?? ''

const osm = new OSM({
  url: settings.tiles || undefined,
  // Few servers have images for closer levels.
  maxZoom: 18,
  // No code reads the pixels of these images, so any server can send them.
  crossOrigin: null,
  attributions: [credit.outerHTML, settings.copyright ? copyright.outerHTML : ATTRIBUTION],
})
const radar = new TileWMS({
  url: settings.radar,
  params: { LAYERS: '1', TILED: 'true', VERSION: '1.3.0' },
})
reportImageErrors(osm, 'basemap')
reportImageErrors(radar, 'radar')

const labels: Record<string, string> = {
  url: 'inline label',
  msg_type: 'inline label',
  prod_type: 'header label',
  IDP_Current_Forecast: 'inline label',
}
const fields = [
  ...['OBJECTID', 'phenom', 'sig', 'warnid', 'wfo', 'event', 'issuance', 'expiration', 'url', 'msg_type'],
  ...['prod_type', 'IDP_Source', 'IDP_Subset', 'IDP_FileDate', 'IDP_IngestDate', 'IDP_Current_Forecast'],
  ...['IDP_Time_Series', 'IDP_IssuedDate', 'IDP_ValidTime', 'IDP_ValidEndTime', 'IDP_FCST_HOUR'],
  ...['st_area_shape_', 'st_length_shape_'],
]

/** Drawn as a single image, so that other changes on the map don't draw its thousands of areas again. */
export const watches = new VectorImage({
  source: new Vector(),
  style: style_Watches0,
  imageRatio: 1.5,
  properties: {
    title: 'Watches',
    fieldAliases: Object.fromEntries(fields.map((field) => [field, field])),
    fieldImages: Object.fromEntries(fields.map((field) => [field, 'TextEdit'])),
    fieldLabels: Object.fromEntries(fields.map((field) => [field, labels[field] ?? 'no label'])),
  },
})

/** The bottom layer first. */
export const layersList = [
  new Group({
    layers: [new Tile({ source: osm, properties: { title: 'OSM', type: 'base' } })],
    properties: { title: '' },
  }),
  watches,
  new Tile({ source: radar, opacity: 0.8, properties: { title: 'NEXRAD Radar' } }),
]

const swapAxes = createTransformFromCoordinateTransform(([x, y]) => [y!, x!])

/** Adds the areas of a feature collection. */
export function getWatches0Json(geojson: unknown): void {
  const features = new GeoJSON().readFeatures(geojson)
  const shapes = features.flatMap((feature) => feature.getGeometry() ?? [])
  // Some servers return latitude first.
  const isSwapped = shapes.some((shape) => shape.getExtent().some((edge, i) => i % 2 && Math.abs(edge) > 90))
  for (const shape of shapes) {
    if (isSwapped) shape.applyTransform(swapAxes)
    shape.transform('EPSG:4326', 'EPSG:3857')
  }
  watches.getSource()!.addFeatures(features)
}
