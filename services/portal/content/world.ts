import cities from '../../database/tables/cities'
import countries from '../../database/tables/countries'
import { featureLayer, mapService, popup, server, sublayer, type default as WebMap } from './WebMap'

/** Many points: the page draws the big cities, the server all the towns. */
const map: WebMap = {
  id: 'world-cities',
  title: 'Cities of the World',
  snippet: 'All towns with at least 1,000 people, and their countries',
  tags: ['world', 'cities', 'population', 'countries'],
  extent: [
    [-130, -45],
    [160, 68],
  ],
  baseMap: 'dark-base-map',
  layers: [
    mapService('world', 'World', `${server}/World/MapServer`, {
      opacity: 0.75,
      visibleLayers: [0],
      layers: [sublayer(0, popup('{NAME}', cities.fields)), sublayer(2, popup('{NAME}', countries.fields))],
    }),
    featureLayer('great-cities', 'Cities over 1 Million', `${server}/World/FeatureServer/0`, {
      layerDefinition: { definitionExpression: 'POPULATION > 1000000' },
      popupInfo: popup('{NAME}, {COUNTRY_NAME}', cities.fields),
    }),
  ],
}
export default map
