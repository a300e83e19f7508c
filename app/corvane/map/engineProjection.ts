import { addCoordinateTransforms, addProjection, get } from 'ol/proj'
import Projection from 'ol/proj/Projection'
import { mappingBetween, metersPerUnit } from '../geometry/projection'
import { standardWkid } from '../geometry/systems'
import isNorthFirst from '../layers/wms/axes'
import type SpatialReference from '../SpatialReference'

const degrees = { wkid: 4326 }
/** The projections that were created here, with their coordinate systems. */
const customProjections: { projection: Projection; reference: SpatialReference }[] = []
/** The WKT of systems without an ID; its index serves as their name. */
const wkts: string[] = []

/** The drawing engine's projection for a coordinate system, which also lets it reproject images. */
export default function engineProjection(reference: SpatialReference): Projection {
  const code = codeOf(reference)
  const existing = get(code)
  if (existing) return existing
  const projection = new Projection({
    code,
    metersPerUnit: metersPerUnit(reference),
    // Tile servers write the corners of their grids in the order of the axes.
    axisOrientation: isNorthFirst(standardWkid(reference) ?? 0) ? 'neu' : 'enu',
    ...(reference.isGeographic()
      ? { units: 'degrees', global: true, extent: [-180, -90, 180, 90] }
      : { units: 'm' }),
  })
  const [fromDegrees, toDegrees] = [mappingBetween(degrees, reference), mappingBetween(reference, degrees)]
  // Without a known transformation the map can still show images that a server draws in this system.
  if (!fromDegrees || !toDegrees) return projection
  addProjection(projection)
  const toTransform = (mapping: typeof fromDegrees) => (coordinate: number[]) => [
    ...mapping([coordinate[0]!, coordinate[1]!]),
  ]
  addCoordinateTransforms('EPSG:4326', projection, toTransform(fromDegrees), toTransform(toDegrees))
  addCoordinateTransforms(
    'EPSG:3857',
    projection,
    toTransform(mappingBetween({ wkid: 102100 }, reference)!),
    toTransform(mappingBetween(reference, { wkid: 102100 })!),
  )
  for (const other of customProjections) {
    const [to, from] = [
      mappingBetween(reference, other.reference),
      mappingBetween(other.reference, reference),
    ]
    if (to && from) addCoordinateTransforms(projection, other.projection, toTransform(to), toTransform(from))
  }
  customProjections.push({ projection, reference })
  return projection
}

function codeOf(reference: SpatialReference): string {
  const wkid = standardWkid(reference)
  if (wkid != null) return `EPSG:${wkid}`
  const text = reference.wkt ?? ''
  if (!wkts.includes(text)) wkts.push(text)
  return `text:${wkts.indexOf(text)}`
}
