import baseMap from '../baseMap'

export default baseMap('Grey', 'grey', 'A gray basemap of the world, for colorful data')
