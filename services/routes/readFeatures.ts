import type Database from '../database/Database'
import { type Coordinates, type GeometryJson, toGeoJson } from '../geometry/json'
import type { Parameters } from '../geometry/Operation'
import { type Reference, type ReferenceJson, readReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'
import projectPoints from './projectPoints'

export interface Feature {
  /** Nothing where it has no place: places that nobody found come as empty points. */
  geometry?: GeometryJson
  /** Degrees if nobody says anything else. */
  spatialReference: ReferenceJson
  attributes: Record<string, unknown>
}

export interface FeatureList {
  features: Feature[]
  /** Stops on closed streets belong to the nearest open one. */
  doNotLocateOnRestrictedElements: boolean
}

interface Given extends Partial<Pick<FeatureList, 'doNotLocateOnRestrictedElements'>> {
  url?: string
  features?: {
    geometry?: (GeometryJson & { spatialReference?: ReferenceJson }) | null
    attributes?: Record<string, unknown> | null
  }[]
  spatialReference?: ReferenceJson
}

/** The features of `stops` or of a kind of barriers; places may also come as "x,y;x,y". */
export function readFeatures(parameters: Parameters, name: string, most: number): FeatureList {
  const text = parameters[name]?.trim()
  if (!text) return { features: [], doNotLocateOnRestrictedElements: true }
  const given = /^[-\d.eE+,;\s]+$/.test(text) ? placesOf(text) : parse(text)
  if (given?.url) throw new ServiceFault(400, `The parameter "${name}" must contain the features themselves.`)
  const { features, spatialReference = { wkid: 4326 }, doNotLocateOnRestrictedElements } = given ?? {}
  if (!Array.isArray(features) || !features.every((feature) => feature && typeof feature === 'object'))
    throw new ServiceFault(400, `The parameter "${name}" isn’t a list of features.`)
  if (features.length > most)
    throw new ServiceFault(400, `The parameter "${name}" can have up to ${most} features.`)
  return {
    features: features.map(({ geometry, attributes }) => ({
      geometry: checked(geometry),
      spatialReference: geometry?.spatialReference ?? spatialReference,
      attributes: attributes ?? {},
    })),
    doNotLocateOnRestrictedElements: doNotLocateOnRestrictedElements !== false,
  }
}

function checked(geometry?: GeometryJson | null): GeometryJson | undefined {
  if (!geometry) return
  if (typeof geometry !== 'object') throw new ServiceFault(400, 'A feature has an invalid geometry.')
  if ('x' in geometry && !Number.isFinite(geometry.x)) return
  toGeoJson(geometry)
  return geometry
}

/** How many corners the lines and areas of some features have. */
export function countCorners(features: Feature[]): number {
  const parts = features.flatMap(({ geometry = {} }) =>
    'rings' in geometry ? geometry.rings : 'paths' in geometry ? geometry.paths : [],
  )
  return parts.reduce((sum, { length }) => sum + length, 0)
}

function placesOf(text: string): Given {
  const places = text.split(';').filter((part) => part.trim())
  const features = places.map((part) => {
    const [x, y] = part.split(',').map(Number)
    return { geometry: { x, y } }
  })
  return { features }
}

function parse(text: string): Given | undefined {
  try {
    return JSON.parse(text)
  } catch {
    // The caller says what is wrong.
  }
}

/** A feature's geometry in another reference system, without heights. */
export async function geometryIn(
  database: Database,
  { geometry, spatialReference }: Feature,
  to: Reference,
): Promise<GeometryJson | undefined> {
  if (!geometry) return
  const from = await readReference(database, JSON.stringify(spatialReference), 'spatialReference')
  const project = (points: Coordinates[]) => projectPoints(database, points, from, to)
  if ('rings' in geometry) return { rings: await Promise.all(geometry.rings.map(project)) }
  if ('paths' in geometry) return { paths: await Promise.all(geometry.paths.map(project)) }
  if (!('x' in geometry)) throw new ServiceFault(400, 'Only points, lines and polygons are supported.')
  const [[x, y]] = await project([[Number(geometry.x), Number(geometry.y)]])
  return { x, y }
}
