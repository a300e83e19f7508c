import type { ServiceEntry } from '../types'
import water from './WaterNetwork'

/** What viewers may not see, though they have signed in. */
const service: ServiceEntry = {
  ...water,
  name: 'Utilities/WaterRepairs',
  description: 'Water mains and hydrants, for repair crews',
  privilege: 'features:user:edit',
  editable: true,
}
export default service
