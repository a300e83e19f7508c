import cities from '../../database/tables/cities'
import counties from '../../database/tables/counties'
import { bookmark, mapService, popup, server, sublayer, tiledLayer, type default as WebMap } from './WebMap'

/** The map that the application opens by default. */
const map: WebMap = {
  id: 'where-people-live',
  title: 'Where People Live',
  snippet: 'Cities of the United States and the population density of each county',
  tags: ['united states', 'population', 'cities', 'counties'],
  extent: [
    [-124.8, 25],
    [-66.9, 49.1],
  ],
  baseMap: { title: 'Ground', baseMapLayers: [tiledLayer('ground', 'Ground')] },
  layers: [
    mapService('land', 'Counties and States', `${server}/Settlement/Land/MapServer`, {
      layers: [sublayer(1, popup('{NAME}', counties.fields))],
    }),
    mapService('cities', 'Cities and Borders', `${server}/Settlement/Cities/MapServer`, {
      layers: [
        sublayer(0, popup('{NAME}', cities.fields), {
          layerDefinition: { definitionExpression: "COUNTRY = 'US' AND POPULATION > 100000" },
        }),
        sublayer(1, popup('{NAME}', cities.fields), {
          layerDefinition: { definitionExpression: "COUNTRY = 'US' AND POPULATION <= 100000" },
        }),
        { id: 2, layerDefinition: { definitionExpression: "CLASS = 'arterial'" } },
      ],
    }),
  ],
  bookmarks: [
    bookmark('All States', -124.8, 25, -66.9, 49.1),
    bookmark('Great Lakes', -93, 41, -76, 49),
    bookmark('New England', -74, 41, -67, 47.5),
    bookmark('California', -124.5, 32.5, -114, 42),
    bookmark('Florida', -87.7, 24.5, -79.8, 31),
  ],
  search: {
    hintText: 'Find a state',
    layers: [{ id: 'land', subLayer: 0, field: { name: 'NAME', exactMatch: false } }],
  },
}
export default map
