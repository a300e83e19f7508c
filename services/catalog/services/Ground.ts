import baseMap from '../baseMap'

const ground = baseMap(
  'Ground',
  'ground',
  'The world in greys without the names of its towns, for maps that bring their own',
)
export default { ...ground, closest: 17 }
