import cities from '../../database/tables/cities'
import counties from '../../database/tables/counties'
import { featureLayer, hostedUrl, popup, server, type default as WebMap } from './WebMap'

/** Layers for analyses that combine two of them, such as finding the counties within some distance of a city. */
const map: WebMap = {
  id: 'city-regions',
  title: 'Cities and Counties',
  snippet: 'Large cities, towns and counties of the United States, ready for analysis',
  tags: ['united states', 'cities', 'counties', 'analysis'],
  extent: [
    [-122, 26],
    [-72, 47],
  ],
  baseMap: 'light-base-map',
  layers: [
    featureLayer('counties', 'Counties', `${hostedUrl}/UnitedStatesCounties/FeatureServer/0`, {
      popupInfo: popup('{NAME}, {STATE_NAME}', counties.fields),
      opacity: 0.6,
    }),
    featureLayer('towns', 'Towns', `${server}/World/FeatureServer/0`, {
      layerDefinition: { definitionExpression: "COUNTRY = 'US'" },
      popupInfo: popup('{NAME}', cities.fields),
      visibility: false,
    }),
    featureLayer('big-cities', 'Large Cities', `${server}/World/FeatureServer/0`, {
      layerDefinition: { definitionExpression: "COUNTRY = 'US' AND POPULATION > 500000" },
      popupInfo: popup('{NAME}', cities.fields),
    }),
  ],
}
export default map
