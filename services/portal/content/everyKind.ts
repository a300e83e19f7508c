import { objectId, text } from '../../database/fields'
import comments from '../../database/tables/comments'
import parcels from '../../database/tables/parcels'
import requests from '../../database/tables/requests'
import { placeholderOrigin } from '../Items'
import {
  featureLayer,
  hostedUrl,
  layer,
  mapService,
  popup,
  server,
  sublayer,
  townCenter,
  type default as WebMap,
} from './WebMap'

const fields = [objectId, text('NAME', 'Name', 60)]

/** One layer of each type that the application supports. */
const map: WebMap = {
  id: 'every-kind',
  title: 'Every Kind of Layer',
  snippet: 'Features, tiles, images, live buses, feeds and files on one map',
  tags: ['layers', 'tests'],
  extent: townCenter,
  layers: [
    mapService('atlas', 'Atlas', `${server}/Atlas/MapServer`, { opacity: 0.6 }),
    mapService('land', 'Land and Buildings', `${server}/Planning/LandAndBuildings/MapServer`, {
      visibleLayers: [4, 7],
      layers: [sublayer(6, popup('{ADDRESS}', parcels.fields)), { id: 7, showLegend: false }],
    }),
    layer('population', 'Population', 'OrluneImageServiceLayer', `${server}/Population/ImageServer`, {
      opacity: 0.5,
      visibility: false,
    }),
    layer(
      'states',
      'States',
      'WMS',
      `${placeholderOrigin}/server/services/UnitedStates/MapServer/WMSServer`,
      {
        version: '1.3.0',
        format: 'png',
        visibleLayers: ['0'],
        opacity: 0.4,
      },
    ),
    layer('parks', 'National Parks', 'KML', `${placeholderOrigin}/files/nationalParks.kml`),
    layer('events', 'Events', 'GeoRSS', `${placeholderOrigin}/files/events.xml`),
    layer('counts', 'Bicycle Counts', 'CSV', `${placeholderOrigin}/files/bicycleCounts.csv`, {
      columnDelimiter: ',',
      locationInfo: {
        locationType: 'coordinates',
        latitudeFieldName: 'latitude',
        longitudeFieldName: 'longitude',
      },
      popupInfo: {
        title: '{station}',
        fieldInfos: [{ fieldName: 'cyclists_per_day', label: 'Cyclists per day', visible: true }],
      },
    }),
    {
      id: 'sketch',
      title: 'Sketch',
      visibility: true,
      opacity: 1,
      featureCollection: {
        layers: [
          collectionLayer('sketch_0', 'Areas', 'corvaneGeometryPolygon', { rings: [square(0.004)] }),
          collectionLayer('sketch_1', 'Lines', 'corvaneGeometryPolyline', { paths: [square(0.006)] }),
          collectionLayer('sketch_2', 'Places', 'corvaneGeometryPoint', { x: -96.7026, y: 40.8136 }),
        ],
        showLegend: true,
      },
    },
    featureLayer('requests', 'Citizen Requests', `${hostedUrl}/CitizenRequests/FeatureServer/0`, {
      popupInfo: popup('{DESCRIPTION}', requests.fields, { showAttachments: true }),
    }),
    layer('buses', 'Buses', 'OrluneStreamLayer', `${server}/Buses/StreamServer`, {
      popupInfo: {
        title: '{LINE}, bus {BUS}',
        fieldInfos: [{ fieldName: 'PASSENGERS', label: 'Passengers', visible: true }],
      },
    }),
  ],
  tables: [
    {
      id: 'comments',
      title: 'Comments on Requests',
      url: `${hostedUrl}/CitizenRequests/FeatureServer/1`,
      popupInfo: popup('{AUTHOR}', comments.fields),
    },
  ],
}
export default map

function square(size: number): [number, number][] {
  const [x, y] = [-96.7026, 40.8136]
  return [
    [x - size, y - size],
    [x - size, y + size],
    [x + size, y + size],
    [x + size, y - size],
    [x - size, y - size],
  ]
}

function collectionLayer(id: string, name: string, geometryType: string, geometry: object) {
  const spatialReference = { wkid: 4326 }
  return {
    id,
    title: name,
    visibility: true,
    opacity: 1,
    popupInfo: popup('{NAME}', fields),
    layerDefinition: { name, type: 'Feature Layer', geometryType, objectIdField: 'OBJECTID', fields },
    featureSet: {
      geometryType,
      spatialReference,
      features: [{ attributes: { OBJECTID: 1, NAME: name }, geometry: { ...geometry, spatialReference } }],
    },
  }
}
