import type { GeometryJson } from './json'
import {
  asParameter,
  isOnGround,
  makeValid,
  type Operation,
  type Parameters,
  readGeometries,
  readGeometry,
  rowsOf,
} from './Operation'
import { type Reference, readReference } from './references'
import { areaUnit, lengthUnit } from './units'

export const lengths: Operation = async (database, parameters) => {
  const { geometries } = readGeometries(parameters, 'polylines')
  const reference = await readReference(database, parameters.sr)
  const unit = lengthUnit(parameters.lengthUnit)
  const ground = isOnGround(parameters, reference, unit)
  const rows = await database.compute<{ length: number }>(
    `SELECT ${ground ? 'ST_Length(shape::geography)' : 'ST_Length(shape)'} AS length
      FROM (SELECT place, ${placed(parameters, ground)} AS shape FROM ${rowsOf(1)} AS list) AS shapes ORDER BY place`,
    given(geometries, reference, ground),
  )
  return { lengths: rows.map(({ length }) => length * factor(reference, ground, unit)) }
}

export const areasAndLengths: Operation = async (database, parameters) => {
  const { geometries } = readGeometries(parameters, 'polygons')
  const reference = await readReference(database, parameters.sr)
  const linear = lengthUnit(parameters.lengthUnit)
  const areal = areaUnit(parameters.areaUnit)
  const ground = isOnGround(parameters, reference, linear ?? areal)
  // In degrees, a ring around a pole is only a line there and back, and making it valid would leave nothing.
  const polar = reference.geographic
    ? geometries.flatMap((geometry, place) => (isAroundPole(geometry) ? [place] : []))
    : []
  const rows = await database.compute<{ area: number; length: number }>(
    `SELECT ${ground ? 'ST_Area(shape::geography) AS area, ST_Perimeter(shape::geography)' : 'ST_Area(shape) AS area, ST_Perimeter(shape)'} AS length
      FROM (SELECT place, ${placed(parameters, ground, polar)} AS shape FROM ${rowsOf(1)} AS list) AS shapes ORDER BY place`,
    given(geometries, reference, ground),
  )
  const metres = ground ? 1 : reference.metres || 1
  return {
    areas: rows.map(({ area }) => area * (areal ? metres ** 2 / areal : 1)),
    lengths: rows.map(({ length }) => length * factor(reference, ground, linear)),
  }
}

export const distance: Operation = async (database, parameters) => {
  const pair = [readGeometry(parameters, 'geometry1'), readGeometry(parameters, 'geometry2')]
  const reference = await readReference(database, parameters.sr)
  const unit = lengthUnit(parameters.distanceUnit)
  const ground = isOnGround(parameters, reference, unit)
  const type = ground ? '::geography' : ''
  const [row] = await database.compute<{ distance: number }>(
    `WITH shapes AS (SELECT place, ${placed(parameters, ground)} AS shape FROM ${rowsOf(1)} AS list)
      SELECT ST_Distance(a.shape${type}, b.shape${type}) AS distance FROM shapes AS a, shapes AS b
      WHERE a.place = 0 AND b.place = 1`,
    given(pair, reference, ground),
  )
  return { distance: row.distance * factor(reference, ground, unit) }
}

/**
 * SQL for the geometry to measure, in degrees if on the ground. "preserveShape" keeps its sides straight in the plane.
 */
function placed(parameters: Parameters, ground: boolean, polar?: number[]): string {
  const shape = polar ? `CASE WHEN place IN (${[-1, ...polar]}) THEN g ELSE ${makeValid('g')} END` : 'g'
  if (!ground) return shape
  const keep = parameters.calculationType === 'preserveShape'
  const course = keep ? `ST_Segmentize(${shape}, greatest(ST_Perimeter(ST_Envelope(g)) / 400, 1e-9))` : shape
  return `ST_Transform(ST_SetSRID(${course}, $2::int), 4326)`
}

/** Whether a ring goes around the earth, if each side takes the short way to the next corner. */
function isAroundPole(geometry: GeometryJson): boolean {
  const rings = 'rings' in geometry ? geometry.rings : []
  return rings.some((ring) => {
    const turn = ring.reduce((sum, [x], i) => {
      const step = x - ring[(i || ring.length) - 1][0]
      return sum + step - 360 * Math.round(step / 360)
    }, 0)
    return Math.abs(turn) > 180
  })
}

function given(geometries: GeometryJson[], reference: Reference, ground: boolean): unknown[] {
  return ground ? [asParameter(geometries), reference.srid] : [asParameter(geometries)]
}

function factor(reference: Reference, ground: boolean, unit: number | undefined): number {
  return unit ? (ground ? 1 : reference.metres || 1) / unit : 1
}
