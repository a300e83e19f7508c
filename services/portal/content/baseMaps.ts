import { mapService, server, tiledLayer, vectorTileLayer } from './WebMap'

/** A web map that contains only a basemap. */
interface BaseMap {
  id: string
  title: string
  snippet: string
  baseMapLayers: object[]
}

/** A basemap with the tiles of a single service. */
const tiledBasemap = (service: string, title: string, snippet: string): BaseMap => ({
  id: `${service.toLowerCase()}-base-map`,
  title,
  snippet,
  baseMapLayers: [tiledLayer(service.toLowerCase(), service)],
})

/** A basemap of vector tiles, with the ground below all other layers and the names above them. */
const vectorBasemap = (style: string, title: string, snippet: string): BaseMap => ({
  id: `streets${style}-base-map`,
  title,
  snippet,
  baseMapLayers: [
    vectorTileLayer('ground', 'Streets', `ground${style}`),
    vectorTileLayer('names', 'Names', `names${style}`, { isReference: true }),
  ],
})

/** The first is the portal's default. */
const baseMaps: BaseMap[] = [
  tiledBasemap('Light', 'Light', 'A light background for your data'),
  tiledBasemap('Grey', 'Light Gray', 'A neutral gray background for colorful maps'),
  tiledBasemap('Dark', 'Dark', 'For bright data and dark rooms'),
  tiledBasemap('Countries', 'Countries', 'Each country in a different color than its neighbors'),
  tiledBasemap('Night', 'Night Lights', "The lights of the world's towns at night"),
  tiledBasemap('Parchment', 'Parchment', 'The world of today in the colors of old maps'),
  vectorBasemap(
    '',
    'Streets',
    'From the whole world down to the houses of the sample town, with labels above your layers',
  ),
  vectorBasemap('-dark', 'Streets at Night', 'The street map in dark colors'),
  {
    id: 'population-base-map',
    title: 'Population Relief',
    snippet: 'Population density shown as hills',
    baseMapLayers: [
      tiledLayer('quiet', 'Grey'),
      {
        id: 'population',
        url: `${server}/Population/ImageServer`,
        layerType: 'OrluneImageServiceLayer',
        visibility: true,
        opacity: 0.8,
      },
    ],
  },
  {
    id: 'continents-base-map',
    title: 'Continents',
    snippet: 'Countries colored by continent, with borders above your layers',
    baseMapLayers: [
      tiledLayer('ground', 'Light'),
      mapService('continents', 'Continents', `${server}/World/MapServer`, {
        opacity: 0.6,
        visibleLayers: [2],
      }),
      mapService('borders', 'Borders', `${server}/World/MapServer`, {
        visibleLayers: [1],
        isReference: true,
      }),
    ],
  },
]
export default baseMaps
