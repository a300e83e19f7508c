import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Heights',
  description: 'How high ground and roofs lie in a made-up town',
  copyright: 'Made-up records',
  kinds: ['ImageServer'],
  raster: 'heights',
  layers: [],
}
export default service
