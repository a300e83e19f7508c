import type Database from '../database/Database'
import { type Coordinates, type GeometryJson, toGeoJson } from '../geometry/json'
import type { Parameters } from '../geometry/Operation'
import { type ReferenceJson, readSpatialReference, type SpatialReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'
import projectPoints from './projectPoints'

export interface Feature {
  /** Undefined for features without a location. Clients send locations that weren't found as empty points. */
  geometry?: GeometryJson
  /** Degrees by default. */
  spatialReference: ReferenceJson
  attributes: Record<string, unknown>
}

export interface FeatureList {
  features: Feature[]
  /** Whether stops on closed streets are moved to the nearest open one. */
  doNotLocateOnRestrictedElements: boolean
}

interface FeatureInput extends Partial<Pick<FeatureList, 'doNotLocateOnRestrictedElements'>> {
  url?: string
  features?: {
    geometry?: (GeometryJson & { spatialReference?: ReferenceJson }) | null
    attributes?: Record<string, unknown> | null
  }[]
  spatialReference?: ReferenceJson
}

/** Reads the features of `stops` or of a type of barrier. Points can also be written as "x,y;x,y". */
export function readFeatures(parameters: Parameters, name: string, maxFeatures: number): FeatureList {
  const text = parameters[name]?.trim()
  if (!text) return { features: [], doNotLocateOnRestrictedElements: true }
  const input = /^[-\d.eE+,;\s]+$/.test(text) ? parsePoints(text) : parse(text)
  if (input?.url) throw new ServiceFault(400, `The parameter "${name}" must contain the features themselves.`)
  const { features, spatialReference = { wkid: 4326 }, doNotLocateOnRestrictedElements } = input ?? {}
  if (!Array.isArray(features) || !features.every((feature) => feature && typeof feature === 'object'))
    throw new ServiceFault(400, `The parameter "${name}" isn’t a list of features.`)
  if (features.length > maxFeatures)
    throw new ServiceFault(400, `The parameter "${name}" can have up to ${maxFeatures} features.`)
  return {
    features: features.map(({ geometry, attributes }) => ({
      geometry: validateGeometry(geometry),
      spatialReference: geometry?.spatialReference ?? spatialReference,
      attributes: attributes ?? {},
    })),
    doNotLocateOnRestrictedElements: doNotLocateOnRestrictedElements !== false,
  }
}

function validateGeometry(geometry?: GeometryJson | null): GeometryJson | undefined {
  if (!geometry) return
  if (typeof geometry !== 'object') throw new ServiceFault(400, 'A feature has an invalid geometry.')
  if ('x' in geometry && !Number.isFinite(geometry.x)) return
  toGeoJson(geometry)
  return geometry
}

/** The number of vertices of all lines and polygons. */
export function countVertices(features: Feature[]): number {
  const parts = features.flatMap(({ geometry = {} }) =>
    'rings' in geometry ? geometry.rings : 'paths' in geometry ? geometry.paths : [],
  )
  return parts.reduce((sum, { length }) => sum + length, 0)
}

function parsePoints(text: string): FeatureInput {
  const texts = text.split(';').filter((part) => part.trim())
  const features = texts.map((part) => {
    const [x, y] = part.split(',').map(Number)
    return { geometry: { x, y } }
  })
  return { features }
}

function parse(text: string): FeatureInput | undefined {
  try {
    return JSON.parse(text)
  } catch {
    // The caller reports what is wrong.
  }
}

/** Projects a feature's geometry to another coordinate system, without elevations. */
export async function projectGeometry(
  database: Database,
  { geometry, spatialReference }: Feature,
  to: SpatialReference,
): Promise<GeometryJson | undefined> {
  if (!geometry) return
  const from = await readSpatialReference(database, JSON.stringify(spatialReference), 'spatialReference')
  const project = (points: Coordinates[]) => projectPoints(database, points, from, to)
  if ('rings' in geometry) return { rings: await Promise.all(geometry.rings.map(project)) }
  if ('paths' in geometry) return { paths: await Promise.all(geometry.paths.map(project)) }
  if (!('x' in geometry)) throw new ServiceFault(400, 'Only points, lines and polygons are supported.')
  const [[x, y]] = await project([[Number(geometry.x), Number(geometry.y)]])
  return { x, y }
}
