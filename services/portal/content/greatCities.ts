import cities from '../../database/tables/cities'
import { featureLayer, popup, server, type default as WebMap } from './WebMap'

/** Few enough cities for the page to summarize, on both sides of the date line. */
const map: WebMap = {
  id: 'great-cities',
  title: 'Cities over 1 Million',
  snippet: 'All cities with more than 1 million people',
  tags: ['world', 'cities', 'population'],
  extent: [
    [-100, -45],
    [150, 68],
  ],
  baseMap: 'light-base-map',
  layers: [
    featureLayer('great-cities', 'Cities over 1 Million', `${server}/World/FeatureServer/0`, {
      layerDefinition: { definitionExpression: 'POPULATION > 1000000' },
      popupInfo: popup('{NAME}, {COUNTRY_NAME}', cities.fields),
    }),
  ],
}
export default map
