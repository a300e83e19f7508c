import collisions from '../../database/tables/collisions'
import requests from '../../database/tables/requests'
import roadworks from '../../database/tables/roadworks'
import {
  featureLayer,
  hostedUrl,
  mapService,
  popup,
  server,
  sublayer,
  townCenter,
  type default as WebMap,
} from './WebMap'

/** The map on the wall of a city's control room. */
const map: WebMap = {
  id: 'control-room',
  title: 'Control Room',
  snippet: 'Requests, roadwork and collisions, with live locations of buses, snowplows and crews',
  tags: ['city', 'live', 'traffic'],
  extent: townCenter,
  baseMap: 'dark-base-map',
  layers: [
    mapService('traffic', 'Traffic in 2025', `${server}/Transportation/Traffic/MapServer`, {
      layers: [
        sublayer(0, popup('Collision: {SEVERITY}', collisions.fields)),
        sublayer(1, popup('{STREET}', roadworks.fields)),
      ],
    }),
    featureLayer('requests', 'Citizen Requests', `${hostedUrl}/CitizenRequests/FeatureServer/0`, {
      layerDefinition: { definitionExpression: "STATUS <> 'done'" },
      popupInfo: popup('{DESCRIPTION}', requests.fields),
    }),
    { id: 'crews', title: 'Crews on Duty', itemId: 'crews', visibility: true, opacity: 1 },
    stream('ploughs', 'Snowplows', 'SnowPloughs', {
      title: 'Plow {PLOUGH}',
      fieldInfos: [
        { fieldName: 'TASK', label: 'Task', visible: true },
        { fieldName: 'SALT', label: 'Salt left (%)', visible: true },
      ],
    }),
    stream('buses', 'Buses', 'Buses', {
      title: '{LINE}, bus {BUS}',
      fieldInfos: [{ fieldName: 'PASSENGERS', label: 'Passengers', visible: true }],
    }),
  ],
}
export default map

function stream(id: string, title: string, service: string, popupInfo: object) {
  const url = `${server}/${service}/StreamServer`
  return { id, title, layerType: 'OrluneStreamLayer', url, visibility: true, opacity: 1, popupInfo }
}
