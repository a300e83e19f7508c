import { get } from 'ol/proj'
import Projection from 'ol/proj/Projection'
import { standardWkid } from '../geometry/systems'
import type SpatialReference from '../SpatialReference'

/** The drawing engine's name for a coordinate system. */
export default function engineProjection(reference: SpatialReference): Projection {
  const wkid = standardWkid(reference)
  const code = wkid == null ? (reference.wkt ?? 'unknown') : `EPSG:${wkid}`
  return get(code) ?? new Projection({ code, units: 'm' })
}
