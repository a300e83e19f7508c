import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'LandCover',
  description: 'Land cover of the sample town',
  copyright: 'Fictional data',
  kinds: ['ImageServer'],
  raster: 'landCover',
  layers: [],
}
export default service
