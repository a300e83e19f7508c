import baseMap from '../baseMap'

export default baseMap('Dark', 'dark', 'A dark basemap of the world')
