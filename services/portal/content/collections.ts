import { line, simple } from '../../catalog/symbols'
import { objectId, text } from '../../database/fields'
import { placeholderOrigin } from '../Items'
import { layer, popup, type default as WebMap } from './WebMap'

const rangerStations = [
  ['North Gate', -110.7, 45.03, 'Open all year'],
  ['Valley Office', -119.59, 37.75, 'Open from May to October'],
  ['Rim Station', -112.12, 36.06, 'Open all year'],
  ['Coast Office', -124.0, 41.21, 'Closed in winter'],
] as const

const wmsUrl = `${placeholderOrigin}/server/services/UnitedStates/MapServer/WMSServer`

const fields = [objectId, text('NAME', 'Name', 60), text('HOURS', 'Hours', 60)]

/** Layers that don't come from a map or feature service. */
const map: WebMap = {
  id: 'parks-and-events',
  title: 'Parks and Events',
  snippet: 'KML, an event feed, an image service and places stored in the map itself',
  tags: ['parks', 'KML', 'GeoRSS', 'WMS'],
  extent: [
    [-126, 31],
    [-103, 49],
  ],
  layers: [
    layer('states', 'States', 'WMS', wmsUrl, {
      mapUrl: wmsUrl,
      version: '1.3.0',
      format: 'png',
      copyright: '',
      layers: [
        { name: '0', title: 'States' },
        { name: '1', title: 'Counties' },
      ],
      visibleLayers: ['0'],
      spatialReferences: [3857, 102100, 4326],
      extent: [
        [-179, 18],
        [-66, 72],
      ],
      opacity: 0.8,
    }),
    layer('parks', 'National Parks', 'KML', `${placeholderOrigin}/files/nationalParks.kml`),
    layer('events', 'Events', 'GeoRSS', `${placeholderOrigin}/files/events.xml`),
    {
      id: 'rangers',
      title: 'Ranger Stations',
      visibility: true,
      opacity: 1,
      featureCollection: { layers: [rangerLayer()], showLegend: true },
    },
  ],
}
export default map

function rangerLayer() {
  const spatialReference = { wkid: 4326 }
  const symbol = {
    type: 'corvaneSMS',
    style: 'corvaneSMSSquare',
    color: [46, 104, 71, 255],
    size: 10,
    outline: line([255, 255, 255, 255], 1.5),
  }
  return {
    id: 'rangers_0',
    title: 'Ranger Stations',
    visibility: true,
    opacity: 1,
    popupInfo: popup('{NAME}', fields),
    layerDefinition: {
      name: 'Ranger Stations',
      type: 'Feature Layer',
      geometryType: 'corvaneGeometryPoint',
      objectIdField: 'OBJECTID',
      displayField: 'NAME',
      fields,
      drawingInfo: { renderer: simple(symbol, 'Ranger station') },
    },
    featureSet: {
      geometryType: 'corvaneGeometryPoint',
      spatialReference,
      features: rangerStations.map(([name, x, y, hours], index) => ({
        attributes: { OBJECTID: index + 1, NAME: name, HOURS: hours },
        geometry: { x, y, spatialReference },
      })),
    },
  }
}
