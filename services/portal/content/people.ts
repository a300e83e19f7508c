import cities from '../../database/tables/cities'
import counties from '../../database/tables/counties'
import states from '../../database/tables/states'
import { bookmark, mapService, popup, server, sublayer, type default as WebMap } from './WebMap'

/** The map that the application opens by default. */
const map: WebMap = {
  id: 'where-people-live',
  title: 'Where People Live',
  snippet: 'The cities of the United States, and how densely each county is settled',
  tags: ['united states', 'population', 'cities', 'counties'],
  extent: [
    [-125, 24.5],
    [-66.5, 49.5],
  ],
  baseMap: {
    title: 'Ground',
    baseMapLayers: [
      {
        id: 'ground',
        url: `${server}/Ground/MapServer`,
        layerType: 'OrluneTiledMapServiceLayer',
        visibility: true,
        opacity: 1,
      },
    ],
  },
  layers: [
    mapService('settlement', 'Settlement', `${server}/Settlement/MapServer`, {
      layers: [
        sublayer(0, popup('{NAME}', cities.fields), {
          layerDefinition: { definitionExpression: "COUNTRY = 'US' AND POPULATION > 100000" },
        }),
        sublayer(1, popup('{NAME}', states.fields)),
        sublayer(2, popup('{NAME}', counties.fields)),
      ],
    }),
  ],
  bookmarks: [
    bookmark('All States', -125, 24.5, -66.5, 49.5),
    bookmark('Great Lakes', -93, 41, -76, 49),
    bookmark('New England', -74, 41, -67, 47.5),
    bookmark('California', -124.5, 32.5, -114, 42),
    bookmark('Florida', -87.7, 24.5, -79.8, 31),
  ],
}
export default map
