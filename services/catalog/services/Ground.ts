import baseMap from '../baseMap'

const ground = baseMap(
  'Ground',
  'ground',
  'A gray basemap of the world without town names, for maps with their own labels',
)
export default { ...ground, closest: 17 }
