import {
  computeEach,
  dimensionOf,
  makeValid,
  type Operation,
  readGeometries,
  readNumber,
  withReference,
} from './Operation'
import { readSpatialReference } from './references'
import { readMetersPerUnit } from './units'

const joinStyles: Record<string, string> = {
  corvaneGeometryOffsetBevelled: 'bevel',
  corvaneGeometryOffsetMitered: 'mitre',
  corvaneGeometryOffsetRounded: 'round',
}

/** Moves lines and outlines to their right, or to their left if the distance is negative. */
const offset: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'geometries')
  const reference = await readSpatialReference(database, parameters.sr)
  const unitInMeters = readMetersPerUnit(parameters.offsetUnit)
  const distance =
    readNumber(parameters, 'offsetDistance') *
    (unitInMeters ? unitInMeters / (reference.metersPerUnit || 111_319.49) : 1)
  const limit = readNumber(parameters, 'bevelRatio', 10)
  const style = `quad_segs=16 join=${joinStyles[parameters.offsetHow ?? ''] ?? 'mitre'} mitre_limit=${limit > 0 ? limit : 10}`
  const expression =
    dimensionOf(kind) === 3
      ? `ST_Buffer(${makeValid('g')}, -$2::float8, $3::text)`
      : '(SELECT ST_Collect(ST_OffsetCurve(part.geom, -$2::float8, $3::text)) FROM ST_Dump(g) AS part)'
  const result = await computeEach(database, geometries, expression, [distance, style], kind)
  return { geometryType: kind, geometries: withReference(result, reference) }
}
export default offset
