import type { ServiceEntry } from '../types'
import water from './WaterNetwork'

/** A service that viewers can't see, even if they are signed in. */
const service: ServiceEntry = {
  ...water,
  name: 'Utilities/WaterRepairs',
  description: 'Water mains and hydrants, for repair crews',
  privilege: 'features:user:edit',
  editable: true,
}
export default service
