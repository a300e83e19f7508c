import cities from '../../database/tables/cities'
import states from '../../database/tables/states'
import { featureLayer, mapService, popup, server, sublayer, type default as WebMap } from './WebMap'

/** The basemap determines the projection, in this map an equal-area one. */
const map: WebMap = {
  id: 'united-states',
  title: 'The United States in True Proportion',
  snippet: 'States, counties and cities in an equal-area projection',
  tags: ['united states', 'projection', 'counties'],
  extent: [
    [-120, 24],
    [-73, 48],
  ],
  spatialReference: { wkid: 102003, latestWkid: 102003 },
  baseMap: {
    title: 'Counties',
    baseMapLayers: [
      mapService('counties', 'Counties', `${server}/UnitedStates/MapServer`, { visibleLayers: [1] }),
    ],
  },
  layers: [
    featureLayer('states', 'States', `${server}/UnitedStates/FeatureServer/0`, {
      popupInfo: popup('{NAME}', states.fields),
    }),
    mapService('cities', 'Cities of the World', `${server}/World/MapServer`, {
      visibleLayers: [0],
      layers: [
        sublayer(0, popup('{NAME}', cities.fields), {
          layerDefinition: { definitionExpression: "COUNTRY = 'US' AND POPULATION > 200000" },
        }),
      ],
    }),
  ],
}
export default map
