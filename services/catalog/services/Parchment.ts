import baseMap from '../baseMap'

export default baseMap('Parchment', 'parchment', 'The world in the style of an old map')
