import baseMap from '../baseMap'

export default baseMap('Light', 'light', 'A light basemap of the world')
