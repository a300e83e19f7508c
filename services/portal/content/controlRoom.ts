import collisions from '../../database/tables/collisions'
import requests from '../../database/tables/requests'
import roadworks from '../../database/tables/roadworks'
import {
  featureLayer,
  hosted,
  mapService,
  popup,
  server,
  sublayer,
  town,
  type default as WebMap,
} from './WebMap'

/** What a town's control room has on its wall all day. */
const map: WebMap = {
  id: 'control-room',
  title: 'Control Room',
  snippet: 'Requests, road works, collisions, and where buses and crews are now',
  tags: ['city', 'live', 'traffic'],
  extent: town,
  baseMap: 'dark-base-map',
  layers: [
    mapService('traffic', 'Traffic in 2025', `${server}/Transportation/Traffic/MapServer`, {
      layers: [
        sublayer(0, popup('Collision: {SEVERITY}', collisions.fields)),
        sublayer(1, popup('{STREET}', roadworks.fields)),
      ],
    }),
    featureLayer('requests', 'Citizen Requests', `${hosted}/CitizenRequests/FeatureServer/0`, {
      layerDefinition: { definitionExpression: "STATUS <> 'done'" },
      popupInfo: popup('{DESCRIPTION}', requests.fields),
    }),
    { id: 'crews', title: 'Crews on Duty', itemId: 'crews', visibility: true, opacity: 1 },
    {
      id: 'buses',
      title: 'Buses',
      layerType: 'OrluneStreamLayer',
      url: `${server}/Buses/StreamServer`,
      visibility: true,
      opacity: 1,
      popupInfo: {
        title: '{LINE}, bus {BUS}',
        fieldInfos: [{ fieldName: 'PASSENGERS', label: 'Passengers', visible: true }],
      },
    },
  ],
}
export default map
