import { readFileSync } from 'node:fs'
import type Database from '../database/Database'
import ServiceFault from '../ServiceFault'
import type { GeometryJson } from './json'
import { computeEach, type Operation, type Parameters, readGeometries, withReference } from './Operation'
import { readSpatialReference, type SpatialReference } from './references'

const project: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'geometries')
  const from = await readSpatialReference(database, parameters.inSR, 'inSR')
  const to = await readSpatialReference(database, parameters.outSR, 'outSR')
  const transformation = await readTransformation(database, parameters)
  if (from.srid === to.srid && !transformation) return { geometries: withReference(geometries, to) }

  const areBoxes = kind === 'corvaneGeometryEnvelope'
  const shapes = areBoxes ? geometries.map((geometry) => clampPoles(geometry, from, to)) : geometries
  // The sides of a box become curves, so its projected bounds depend on more than its corners.
  const sourceSql = areBoxes
    ? 'ST_Segmentize(g, greatest(ST_XMax(g) - ST_XMin(g), ST_YMax(g) - ST_YMin(g), 1e-9) / 32)'
    : 'g'
  const projected = transformation
    ? transformationSql(sourceSql, transformation, from, to)
    : { expression: `ST_Transform(ST_SetSRID(${sourceSql}, $2::int), $3::int)`, values: [from.srid, to.srid] }
  const results = await computeEach(
    database,
    shapes,
    projected.expression,
    projected.values,
    areBoxes ? 'corvaneGeometryPolygon' : kind,
  )
  return { geometries: withReference(areBoxes ? results.map(boundsOf) : results, to) }
}
export default project

interface Transformation {
  /** IDs of the geographic systems that it converts from and to, in the requested direction. */
  from: number
  to: number
  /** Definitions of both systems that make the database use this transformation and no other. */
  definitions: [from: string, to: string]
}

/** The IDs of both systems, and the three or seven parameters of the shift between them. */
const transformations: Record<string, [from: number, to: number, shift: string]> = JSON.parse(
  readFileSync(new URL('./transformations.json', import.meta.url), 'utf8'),
)

/**
 * Projects to the system where the transformation starts, applies it, and projects from its end to the target system.
 */
function transformationSql(
  geometry: string,
  { from: startSrid, to: endSrid, definitions }: Transformation,
  from: SpatialReference,
  to: SpatialReference,
) {
  return {
    expression: `ST_Transform(ST_SetSRID(ST_Transform(
      ST_Transform(ST_SetSRID(${geometry}, $2::int), $3::int), $4::text, $5::text), $6::int), $7::int)`,
    values: [from.srid, startSrid, ...definitions, endSrid, to.srid],
  }
}

async function readTransformation(
  database: Database,
  parameters: Parameters,
): Promise<Transformation | undefined> {
  const text = parameters.transformation?.trim()
  if (!text) return
  const id = /^\d+$/.exec(text)?.[0] ?? /"(?:latestWkid|wkid)"\s*:\s*(\d+)/.exec(text)?.[1] ?? ''
  if (!Object.hasOwn(transformations, id))
    throw new ServiceFault(400, `There is no transformation ${id || text}.`)
  const [from, to, shift] = transformations[id]
  const fromDefinition = await definitionOf(database, from, shift)
  const toDefinition = await definitionOf(database, to, '0,0,0')
  return parameters.transformForward?.toLowerCase() === 'false'
    ? { from: to, to: from, definitions: [toDefinition, fromDefinition] }
    : { from, to, definitions: [fromDefinition, toDefinition] }
}

async function definitionOf(database: Database, srid: number, shift: string): Promise<string> {
  const [{ srtext }] = await database.query<{ srtext: string }>(
    'SELECT srtext FROM spatial_ref_sys WHERE srid = $1::int',
    [srid],
  )
  const [, axis, flattening] = /SPHEROID\["[^"]*",\s*([\d.]+),\s*([\d.]+)/.exec(srtext)!
  const shape = Number(flattening) ? `+rf=${flattening}` : `+b=${axis}`
  return `+proj=longlat +a=${axis} ${shape} +towgs84=${shift} +no_defs`
}

/**
 * Limits latitudes, because the poles are at infinity in Web Mercator. So the whole world still has an extent there.
 */
function clampPoles(geometry: GeometryJson, from: SpatialReference, to: SpatialReference): GeometryJson {
  if (!('xmin' in geometry) || !from.geographic || !to.webMercator) return geometry
  const limit = 85.0511287798066
  const clamp = (y: number) => Math.min(limit, Math.max(-limit, y))
  return { ...geometry, ymin: clamp(geometry.ymin), ymax: clamp(geometry.ymax) }
}

function boundsOf(geometry: GeometryJson): GeometryJson {
  const points = 'rings' in geometry ? geometry.rings.flat() : []
  const [x, y] = [0, 1].map((axis) => points.map((point) => point[axis]))
  return { xmin: Math.min(...x), ymin: Math.min(...y), xmax: Math.max(...x), ymax: Math.max(...y) }
}
