import { readFileSync } from 'node:fs'
import type Database from '../database/Database'
import ServiceFault from '../ServiceFault'
import type { GeometryJson } from './json'
import { computeEach, type Operation, type Parameters, readGeometries, withReference } from './Operation'
import { type Reference, readReference } from './references'

const project: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'geometries')
  const from = await readReference(database, parameters.inSR, 'inSR')
  const to = await readReference(database, parameters.outSR, 'outSR')
  const transformation = await readTransformation(database, parameters)
  if (from.srid === to.srid && !transformation) return { geometries: withReference(geometries, to) }

  const boxes = kind === 'corvaneGeometryEnvelope'
  const shapes = boxes ? geometries.map((geometry) => clampPoles(geometry, from, to)) : geometries
  // The sides of a box bend, so its projected bounds need more than its corners.
  const source = boxes
    ? 'ST_Segmentize(g, greatest(ST_XMax(g) - ST_XMin(g), ST_YMax(g) - ST_YMin(g), 1e-9) / 32)'
    : 'g'
  const projected = transformation
    ? transform(source, transformation, from, to)
    : { expression: `ST_Transform(ST_SetSRID(${source}, $2::int), $3::int)`, values: [from.srid, to.srid] }
  const answer = await computeEach(
    database,
    shapes,
    projected.expression,
    projected.values,
    boxes ? 'corvaneGeometryPolygon' : kind,
  )
  return { geometries: withReference(boxes ? answer.map(boundsOf) : answer, to) }
}
export default project

interface Transformation {
  name: string
  /** The systems that it leads from and to, in the direction wished. */
  from: number
  to: number
  forward: boolean
}

/** Most are of the one common register, the others of the second that the database's lists know. */
const transformations: Record<string, [from: number, to: number, isOfOther?: boolean]> = JSON.parse(
  readFileSync(new URL('./transformations.json', import.meta.url), 'utf8'),
)

/** To the system where the transformation begins, through it, and on from where it ends. */
function transform(geometry: string, transformation: Transformation, from: Reference, to: Reference) {
  const operation = transformation.forward ? 'ST_TransformPipeline' : 'ST_InverseTransformPipeline'
  return {
    expression: `ST_Transform(${operation}(
      ST_Transform(ST_SetSRID(${geometry}, $2::int), $3::int), $4::text, $5::int), $6::int)`,
    values: [from.srid, transformation.from, transformation.name, transformation.to, to.srid],
  }
}

async function readTransformation(
  database: Database,
  parameters: Parameters,
): Promise<Transformation | undefined> {
  const text = parameters.transformation?.trim()
  if (!text) return
  const id = /^\d+$/.exec(text)?.[0] ?? /"(?:latestWkid|wkid)"\s*:\s*(\d+)/.exec(text)?.[1] ?? ''
  // Only what is known to work goes to the database: it does not survive an unknown name.
  if (!Object.hasOwn(transformations, id))
    throw new ServiceFault(400, `There is no transformation ${id || text}.`)
  const [from, to, isOfOther] = transformations[id]
  const authority = isOfOther ? await otherAuthority(database) : 'EPSG'
  const forward = parameters.transformForward?.toLowerCase() !== 'false'
  const [begin, end] = forward ? [from, to] : [to, from]
  return { name: `urn:ogc:def:coordinateOperation:${authority}::${id}`, from: begin, to: end, forward }
}

async function otherAuthority(database: Database): Promise<string> {
  const [row] = await database.query<{ auth_name: string }>(
    "SELECT auth_name FROM spatial_ref_sys WHERE auth_name <> 'EPSG' LIMIT 1",
  )
  return row?.auth_name ?? ''
}

/** The poles lie at infinity in web Mercator; the whole world still has an extent there. */
function clampPoles(geometry: GeometryJson, from: Reference, to: Reference): GeometryJson {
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
