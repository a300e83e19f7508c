import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Daylight',
  description: 'Hours of daylight around the world in each month',
  copyright: 'Computed',
  kinds: ['ImageServer'],
  raster: 'daylight',
  layers: [],
}
export default service
