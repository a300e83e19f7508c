import cities from '../../database/tables/cities'
import { featureLayer, popup, server, type default as WebMap } from './WebMap'

/** Few enough for the page to add up, all around the date line. */
const map: WebMap = {
  id: 'great-cities',
  title: 'Cities of Millions',
  snippet: 'The cities with more than a million people',
  tags: ['world', 'cities', 'population'],
  extent: [
    [-100, -45],
    [150, 68],
  ],
  baseMap: 'light-base-map',
  layers: [
    featureLayer('great-cities', 'Cities of Millions', `${server}/World/FeatureServer/0`, {
      layerDefinition: { definitionExpression: 'POPULATION > 1000000' },
      popupInfo: popup('{NAME}, {COUNTRY_NAME}', cities.fields),
    }),
  ],
}
export default map
