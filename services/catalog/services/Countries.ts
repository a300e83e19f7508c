import baseMap from '../baseMap'

export default baseMap('Countries', 'countries', 'The countries of the world in different colors')
