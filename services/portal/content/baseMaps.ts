import { home } from '../Items'

/** A base map is a web map that holds nothing else. */
export interface BaseMap {
  id: string
  title: string
  snippet: string
  layers: object[]
}

export const baseMaps: BaseMap[] = [
  {
    id: 'light-base-map',
    title: 'Light',
    snippet: 'Quiet ground for data',
    layers: [
      {
        id: 'light',
        url: `${home}/server/rest/services/Light/MapServer`,
        layerType: 'OrluneTiledMapServiceLayer',
        opacity: 1,
        visibility: true,
      },
    ],
  },
]
