import application from '../../configs/neighbourhood.json'
import exampleConfig from '../exampleConfig.fixture'
import type NearMeConfig from './NearMeConfig'

export default exampleConfig<NearMeConfig>(application, 'nearMe')
