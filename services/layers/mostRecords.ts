import type { ServiceEntry } from '../catalog/types'

/** How many records one answer of a service holds. */
export default function mostRecords({ maxRecordCount = 2000 }: ServiceEntry): number {
  return maxRecordCount
}
