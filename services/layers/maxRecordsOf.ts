import type { ServiceEntry } from '../catalog/types'

/** The maximum number of records in one response of a service. */
export default function maxRecordsOf({ maxRecordCount = 2000 }: ServiceEntry): number {
  return maxRecordCount
}
