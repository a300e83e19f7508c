import baseMap from '../baseMap'
import type { ServiceEntry } from '../types'

const ground = baseMap(
  'Ground',
  'ground',
  'A gray basemap of the world without town names, for maps with their own labels',
)
export default { ...ground, maxLevel: 17 } satisfies ServiceEntry
