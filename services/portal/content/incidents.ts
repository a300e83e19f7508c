import buildings from '../../database/tables/buildings'
import busStops from '../../database/tables/bus_stops'
import clinics from '../../database/tables/clinics'
import closures from '../../database/tables/closures'
import incidents from '../../database/tables/incidents'
import schools from '../../database/tables/schools'
import streets from '../../database/tables/streets'
import {
  featureLayer,
  mapService,
  popup,
  server,
  sublayer,
  townCenter,
  type default as WebMap,
} from './WebMap'

/** Incidents such as fires and spills, and what may be near them. */
const map: WebMap = {
  id: 'incidents',
  title: 'Incidents',
  snippet: 'Fires, spills and floods in the town, and the houses, schools and streets around them',
  tags: ['city', 'emergency', 'incidents'],
  extent: townCenter,
  layers: [
    mapService('land', 'Land and Buildings', `${server}/Planning/LandAndBuildings/MapServer`, {
      visibleLayers: [1, 4],
      layers: [
        sublayer(1, popup('{ADDRESS}', buildings.fields)),
        sublayer(4, popup('{NAME}', streets.fields)),
      ],
    }),
    mapService('neighbourhood', 'Neighborhood', `${server}/Neighbourhood/MapServer`, {
      visibleLayers: [0, 1, 2],
      layers: [
        sublayer(0, popup('{NAME}', schools.fields, { showAttachments: true })),
        sublayer(1, popup('{DOCTOR}: {FIELD}', clinics.fields, { showAttachments: true })),
        sublayer(2, popup('{NAME}', busStops.fields)),
      ],
    }),
    featureLayer('closures', 'Closures', `${server}/PublicSpace/FeatureServer/3`, {
      popupInfo: popup('{REASON}', closures.fields),
    }),
    featureLayer('incidents', 'Incidents', `${server}/Incidents/FeatureServer/0`, {
      popupInfo: popup('{NAME}', incidents.fields),
    }),
  ],
  routing: true,
}
export default map
