import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type { Field } from '../database/Table'
import type { Reference } from '../geometry/references'
import { attributesText } from './fieldText'
import geometryText from './geometryText'
import { type Parameters, readCount, readOffset } from './parameters'

/** PostgreSQL's mark for the last change of a record. Edits include it to show which version they were made for. */
export const stampColumn = ' stamp'

/** SQL that writes a record as the JSON text of a feature, in the form that a request specifies. */
export default function featureText(
  { geometryType }: LayerEntry,
  fields: Field[],
  reference: Reference,
  parameters: Parameters,
  hasStamp = false,
): string {
  const stamp = hasStamp ? `'"stamp":"' || ${quote(stampColumn)} || '",' || ` : ''
  const attributes = `'{' || ${stamp}'"attributes":' || ${attributesText(fields)}`
  if (!geometryType || parameters.returnGeometry?.toLowerCase() === 'false') return `${attributes} || '}'`
  const geometry = geometryText(geometryType, {
    reference,
    precision: readCount(parameters.geometryPrecision, 'geometryPrecision'),
    offset: readOffset(parameters.maxAllowableOffset),
  })
  return `${attributes} || coalesce(',"geometry":' || ${geometry}, '') || '}'`
}
