import baseMap from '../baseMap'

export default baseMap('Night', 'night', "The lights of the world's towns at night")
