import baseMap from '../baseMap'

export default baseMap('Grey', 'grey', 'A map of the world in greys, for coloured data')
