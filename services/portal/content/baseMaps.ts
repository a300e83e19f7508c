import { mapService, server } from './WebMap'

/** A web map that holds nothing else. */
interface BaseMap {
  id: string
  title: string
  snippet: string
  baseMapLayers: object[]
}

const tiled = (id: string, name: string) => ({
  id,
  url: `${server}/${name}/MapServer`,
  layerType: 'OrluneTiledMapServiceLayer',
  visibility: true,
  opacity: 1,
})

/** The first is the portal's default. */
const baseMaps: BaseMap[] = [
  {
    id: 'light-base-map',
    title: 'Light',
    snippet: 'Quiet ground for whatever lies on it',
    baseMapLayers: [tiled('light', 'Light')],
  },
  {
    id: 'dark-base-map',
    title: 'Dark',
    snippet: 'For bright data and dark rooms',
    baseMapLayers: [tiled('dark', 'Dark')],
  },
  {
    id: 'continents-base-map',
    title: 'Continents',
    snippet: 'Countries in the colours of their continents, with borders above all other layers',
    baseMapLayers: [
      tiled('ground', 'Light'),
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
