import type { LayerEntry, ServiceEntry } from '../catalog/types'
import type { Field } from '../database/Table'
import ServiceFault from '../ServiceFault'

/** The names by which reports can be counted, and the layers' fields with the values. */
const countableFields: Record<string, string> = {
  severity: 'severity',
  lifecyclestatus: 'lifecyclestatus',
  featureobjectclass: 'origintable',
  sessionid: 'sessionid',
  checktitle: 'checktitle',
  batchjobcheckgroup: 'batchjobcheckgroup',
  reviewstatus: 'reviewstatus',
}

export const countableNames = Object.keys(countableFields)

/** Stands for a missing value in responses. */
export const missingValue = '<Null>'

/** The layers with the reports. All have the same fields. */
export function reportLayers({ layers }: ServiceEntry): LayerEntry[] {
  return layers.filter(({ geometryType }) => geometryType)
}

/** The dashboard's spelling of a field name in a request. */
export function readCountableName(name: string): string {
  const match = countableNames.find((candidate) => candidate === name.toLowerCase())
  if (!match) throw new ServiceFault(400, 'Reports can’t be counted by this field.', [name])
  return match
}

/** The layers' field for a name in a request. */
export function reportField(service: ServiceEntry, name: unknown): Field {
  const requestedName = String(name).toLowerCase()
  const [{ fields = [] }] = reportLayers(service)
  const column = Object.hasOwn(countableFields, requestedName)
    ? countableFields[requestedName]
    : requestedName
  const field = fields.find((candidate) => candidate.name === column)
  if (!field) throw new ServiceFault(400, 'Reports don’t have this field.', [String(name)])
  return field
}
