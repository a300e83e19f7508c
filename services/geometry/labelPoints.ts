import { computeEach, makeValid, type Operation, readGeometries, withReference } from './Operation'
import { readSpatialReference } from './references'

/** The point in each polygon that is farthest from its outline. */
const labelPoints: Operation = async (database, parameters) => {
  const { geometries } = readGeometries(parameters, 'polygons')
  const reference = await readSpatialReference(database, parameters.sr)
  const center = `(ST_MaximumInscribedCircle(${makeValid('g')})).center`
  const points = await computeEach(database, geometries, center, [], 'corvaneGeometryPoint')
  return { labelPoints: withReference(points, reference) }
}
export default labelPoints
