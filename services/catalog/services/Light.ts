import baseMap from '../baseMap'

export default baseMap('Light', 'light', 'A light base map of the world')
