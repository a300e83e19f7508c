import baseMap from '../baseMap'

export default baseMap('Dark', 'dark', 'A dark base map of the world')
