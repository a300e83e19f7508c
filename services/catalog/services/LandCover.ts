import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'LandCover',
  description: 'What covers the ground of a made-up town',
  copyright: 'Made-up records',
  kinds: ['ImageServer'],
  raster: 'landCover',
  layers: [],
}
export default service
