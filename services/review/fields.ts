import type { LayerEntry, ServiceEntry } from '../catalog/types'
import type { Field } from '../database/Table'
import ServiceFault from '../ServiceFault'

/** What reports are counted by, and the layers' fields that hold it. */
const counted: Record<string, string> = {
  severity: 'severity',
  lifecyclestatus: 'lifecyclestatus',
  featureobjectclass: 'origintable',
  sessionid: 'sessionid',
  checktitle: 'checktitle',
  batchjobcheckgroup: 'batchjobcheckgroup',
  reviewstatus: 'reviewstatus',
}

export const countedNames = Object.keys(counted)

/** What an answer gives in the place of a value that isn't there. */
export const missing = '<Null>'

/** The layers with the reports; all have the same fields. */
export function reportLayers({ layers }: ServiceEntry): LayerEntry[] {
  return layers.filter(({ geometryType }) => geometryType)
}

/** The dashboard's own name of a field that a request names. */
export function countedName(name: string): string {
  const known = countedNames.find((candidate) => candidate === name.toLowerCase())
  if (!known) throw new ServiceFault(400, 'Reports can’t be counted by this field.', [name])
  return known
}

/** The layers' field of a name that requests use. */
export function reportField(service: ServiceEntry, name: unknown): Field {
  const wanted = String(name).toLowerCase()
  const [{ fields = [] }] = reportLayers(service)
  const own = Object.hasOwn(counted, wanted) ? counted[wanted] : wanted
  const field = fields.find((candidate) => candidate.name === own)
  if (!field) throw new ServiceFault(400, 'Reports don’t have this field.', [String(name)])
  return field
}
