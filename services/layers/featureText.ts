import type { LayerEntry } from '../catalog/types'
import type { Field } from '../database/Table'
import type { Reference } from '../geometry/references'
import { attributesText } from './fieldText'
import geometryText from './geometryText'
import { type Parameters, readCount, readOffset } from './parameters'

/** The expression that writes a record as a feature's JSON text, the way a request wants it. */
export default function featureText(
  { geometryType }: LayerEntry,
  fields: Field[],
  reference: Reference,
  parameters: Parameters,
): string {
  const attributes = `'{"attributes":' || ${attributesText(fields)}`
  if (!geometryType || parameters.returnGeometry?.toLowerCase() === 'false') return `${attributes} || '}'`
  const geometry = geometryText(geometryType, {
    reference,
    precision: readCount(parameters.geometryPrecision, 'geometryPrecision'),
    offset: readOffset(parameters.maxAllowableOffset),
  })
  return `${attributes} || coalesce(',"geometry":' || ${geometry}, '') || '}'`
}
