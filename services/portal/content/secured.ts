import bicycleRoutes from '../../database/tables/bicycle_routes'
import hydrants from '../../database/tables/hydrants'
import waterMains from '../../database/tables/water_mains'
import {
  featureLayer,
  mapService,
  popup,
  server,
  sublayer,
  townCenter,
  type default as WebMap,
} from './WebMap'

/** Everyone can open this map, but the water network requires signing in. */
const map: WebMap = {
  id: 'water-network',
  title: 'Water Network',
  snippet: 'Water mains and hydrants, for signed-in users only',
  tags: ['water', 'utilities', 'sign-in'],
  extent: townCenter,
  layers: [
    featureLayer('bicycle-routes', 'Bicycle Routes', `${server}/CityProjects/FeatureServer/0`, {
      popupInfo: popup('{NAME}', bicycleRoutes.fields),
    }),
    mapService('water', 'Water Network', `${server}/Utilities/WaterNetwork/MapServer`, {
      layers: [
        sublayer(0, popup('Hydrant {HYDRANT_NO}', hydrants.fields)),
        sublayer(1, popup('{STREET}', waterMains.fields)),
      ],
    }),
  ],
}
export default map
