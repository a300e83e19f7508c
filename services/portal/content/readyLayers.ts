import { type Item, placeholderOrigin } from '../Items'
import { townCenter } from './WebMap'

const unitedStates: Item['extent'] = [
  [-125, 24],
  [-66, 50],
]

/** Layers that are ready for analysis: the first one of each service. */
const layers: [id: string, title: string, snippet: string, service: string, kind: string, Item['extent']?][] =
  [
    [
      'states',
      'States',
      'The states of the United States with their towns and population',
      'UnitedStates',
      'boundaries',
      unitedStates,
    ],
    [
      'counties',
      'Counties',
      'The counties of the United States with their towns and population',
      'Counties',
      'boundaries',
      unitedStates,
    ],
    ['districts', 'Districts', 'The districts of the sample town', 'Districts', 'boundaries', townCenter],
    ['cities', 'Cities', 'All towns of the world with at least 1,000 people', 'World', 'places'],
    ['schools', 'Schools', 'The schools of the sample town', 'Neighbourhood', 'places', townCenter],
    [
      'hexagons',
      'Hexagon_Bins',
      'Hexagons of the same size across the United States, for comparing regions',
      'Hexagons',
      'hex',
      unitedStates,
    ],
    [
      'collisions',
      'Collisions',
      'Traffic accidents in the sample town in 2025',
      'Transportation/Traffic',
      'transportation',
      townCenter,
    ],
  ]

const items = layers.map(([id, title, snippet, service, kind, extent]) => ({
  id: `ready-${id}`,
  title,
  snippet,
  type: 'Feature Service',
  typeKeywords: ['Data', 'Service', 'Feature Service', 'Analysis Ready'],
  tags: ['analysis ready', kind],
  url: `${placeholderOrigin}/server/rest/services/${service}/FeatureServer`,
  groups: ['analysis-layers'],
  ...(extent && { extent }),
}))
export default items
