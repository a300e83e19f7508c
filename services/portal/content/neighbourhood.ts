import bicycleRoutes from '../../database/tables/bicycle_routes'
import busStops from '../../database/tables/bus_stops'
import clinics from '../../database/tables/clinics'
import parks from '../../database/tables/parks'
import schools from '../../database/tables/schools'
import { mapService, popup, server, sublayer, townCenter, type default as WebMap } from './WebMap'

const withAttachments = { showAttachments: true }

/** What people look for near their homes. */
const map: WebMap = {
  id: 'neighbourhood',
  title: 'Neighborhood',
  snippet: 'Schools, doctors, bus stops, bicycle routes and parks in the town',
  tags: ['city', 'schools', 'health', 'parks', 'transport'],
  extent: townCenter,
  layers: [
    mapService('land', 'Streets', `${server}/Planning/LandAndBuildings/MapServer`, { visibleLayers: [4] }),
    mapService('neighbourhood', 'Neighborhood', `${server}/Neighbourhood/MapServer`, {
      layers: [
        sublayer(0, popup('{NAME}', schools.fields, withAttachments)),
        sublayer(1, popup('{DOCTOR}: {FIELD}', clinics.fields, withAttachments)),
        sublayer(2, popup('{NAME}', busStops.fields)),
        sublayer(3, popup('{NAME}', bicycleRoutes.fields)),
        sublayer(4, popup('{NAME}', parks.fields)),
      ],
    }),
  ],
  routing: true,
  search: {
    hintText: 'Find a school',
    layers: [{ id: 'neighbourhood', subLayer: 0, field: { name: 'NAME', exactMatch: false } }],
  },
}
export default map
