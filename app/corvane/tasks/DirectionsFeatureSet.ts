import Extent from '../geometry/Extent'
import type { ExtentJSON, Position } from '../geometry/Geometry'
import Polyline from '../geometry/Polyline'
import type Graphic from '../graphic'
import SpatialReference from '../SpatialReference'
import readCompressedGeometry from './compressedGeometry'
import FeatureSet from './FeatureSet'

/** A part of a maneuver's text that stands for something on the map. */
export interface ManeuverString {
  string: string
  stringType?: string
}

export interface DirectionsJSON {
  routeId?: number
  routeName?: string
  summary?: { envelope?: ExtentJSON; [key: string]: unknown }
  features?: {
    attributes: Record<string, unknown>
    compressedGeometry?: string
    strings?: ManeuverString[]
  }[]
}

/** Directions: one feature for each maneuver, with its text and its part of the line. */
export default class DirectionsFeatureSet extends FeatureSet {
  override readonly declaredClass = 'corvane.tasks.DirectionsFeatureSet'
  routeId: number | null = null
  routeName: string | null = null
  extent: Extent | null = null
  /** The length is in the requested units, and times are in minutes. */
  totalLength?: number
  totalTime?: number
  totalDriveTime?: number
  /** For each feature, the parts of its text to emphasize. */
  strings: (ManeuverString[] | undefined)[] = []
  /**
   * All maneuvers, both as the service returned them and as the map shows them. `features` omits those at waypoints.
   */
  featuresWithWaypoints: Graphic[] = []
  /** The whole route in one path. */
  mergedGeometry: Polyline

  constructor({ routeId, routeName, summary, features = [] }: DirectionsJSON) {
    super({ features: features.map(({ attributes }) => ({ attributes })) })
    const { envelope, ...totals } = summary ?? {}
    Object.assign(this, totals)
    this.routeId = routeId ?? null
    this.routeName = routeName ?? null
    this.extent = envelope ? new Extent(envelope) : null
    this.geometryType = 'corvaneGeometryPolyline'
    this.strings = features.map(({ strings }) => strings)
    const reference = this.extent?.spatialReference ?? new SpatialReference(4326)
    const lines = features.map(({ compressedGeometry = '' }) =>
      readCompressedGeometry(compressedGeometry, reference),
    )
    for (const [index, feature] of this.features.entries()) feature.geometry = lines[index]!
    this.mergedGeometry = merge(lines, reference)
  }
}

/** Each line begins where the previous one ended, so that point is only added once. */
function merge(lines: Polyline[], reference: SpatialReference): Polyline {
  const path: Position[] = []
  for (const point of lines.flatMap(({ paths }) => paths.flat())) {
    const last = path.at(-1)
    if (!last || last[0] !== point[0] || last[1] !== point[1]) path.push(point)
  }
  const { hasZ, hasM } = lines[0] ?? {}
  return new Polyline({ paths: [path], hasZ, hasM }).setSpatialReference(reference)
}
