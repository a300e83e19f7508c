import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Runoff',
  description: 'Where rain runs over the ground of a made-up town, and how fast',
  copyright: 'Made-up records',
  kinds: ['ImageServer'],
  raster: 'runoff',
  layers: [],
}
export default service
