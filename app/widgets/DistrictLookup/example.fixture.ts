import application from '../../configs/districts.json'
import exampleConfig from '../exampleConfig.fixture'
import type DistrictLookupConfig from './DistrictLookupConfig'

export default exampleConfig<DistrictLookupConfig>(application, 'districtLookup')
