import type { ServiceEntry } from '../types'
import { countiesLayer } from './UnitedStates'

const service: ServiceEntry = {
  name: 'UnitedStatesCounties',
  description: 'Counties of the United States by the population of their towns',
  copyright: 'U.S. Census Bureau; GeoNames',
  hosted: true,
  kinds: ['FeatureServer'],
  maxRecordCount: 4000,
  layers: [{ ...countiesLayer, id: 0 }],
}
export default service
