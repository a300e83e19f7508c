import {
  computeEach,
  dimensionOf,
  makeValid,
  type Operation,
  readGeometries,
  withReference,
} from './Operation'
import { readSpatialReference } from './references'

/** Makes geometries valid: outlines don't cross, and all parts have the right dimension. */
const simplify: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'geometries')
  const reference = await readSpatialReference(database, parameters.sr)
  const result = await computeEach(
    database,
    geometries,
    `ST_CollectionExtract(${makeValid('g')}, $2::int)`,
    [dimensionOf(kind)],
    kind,
  )
  return { geometryType: kind, geometries: withReference(result, reference) }
}
export default simplify
