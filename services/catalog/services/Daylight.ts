import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Daylight',
  description: 'How long the days are, all over the world and in each month',
  copyright: 'Computed',
  kinds: ['ImageServer'],
  raster: 'daylight',
  layers: [],
}
export default service
