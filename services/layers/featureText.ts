import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type { Field } from '../database/Table'
import type { SpatialReference } from '../geometry/references'
import { attributesText } from './fieldText'
import geometryText from './geometryText'
import { type Parameters, readCount, readOffset } from './parameters'

/** The column for the ID of a record's last change. Edits include that ID to show which version they are for. */
export const stampColumn = ' stamp'

/** SQL that writes a record as the JSON text of a feature, in the form that a request specifies. */
export default function featureText(
  { geometryType }: LayerEntry,
  fields: Field[],
  reference: SpatialReference,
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
