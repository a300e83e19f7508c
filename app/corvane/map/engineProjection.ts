import { addCoordinateTransforms, addProjection, get } from 'ol/proj'
import Projection from 'ol/proj/Projection'
import { mappingBetween, metresPerUnit } from '../geometry/projection'
import { standardWkid } from '../geometry/systems'
import isNorthFirst from '../layers/wms/axes'
import type SpatialReference from '../SpatialReference'

const degrees = { wkid: 4326 }
/** The projections that were created here, with their coordinate systems. */
const made: { projection: Projection; reference: SpatialReference }[] = []
/** The WKT of systems without an ID; its index serves as their name. */
const texts: string[] = []

/** The drawing engine's projection for a coordinate system, which also lets it reproject images. */
export default function engineProjection(reference: SpatialReference): Projection {
  const code = codeOf(reference)
  const known = get(code)
  if (known) return known
  const projection = new Projection({
    code,
    metersPerUnit: metresPerUnit(reference),
    // Tile servers write the corners of their grids in the order of the axes.
    axisOrientation: isNorthFirst(standardWkid(reference) ?? 0) ? 'neu' : 'enu',
    ...(reference.isGeographic()
      ? { units: 'degrees', global: true, extent: [-180, -90, 180, 90] }
      : { units: 'm' }),
  })
  const [there, back] = [mappingBetween(degrees, reference), mappingBetween(reference, degrees)]
  // Without a known transformation the map can still show images that a server draws in this system.
  if (!there || !back) return projection
  addProjection(projection)
  const pair = (mapping: typeof there) => (at: number[]) => [...mapping([at[0]!, at[1]!])]
  addCoordinateTransforms('EPSG:4326', projection, pair(there), pair(back))
  addCoordinateTransforms(
    'EPSG:3857',
    projection,
    pair(mappingBetween({ wkid: 102100 }, reference)!),
    pair(mappingBetween(reference, { wkid: 102100 })!),
  )
  for (const other of made) {
    const [to, from] = [
      mappingBetween(reference, other.reference),
      mappingBetween(other.reference, reference),
    ]
    if (to && from) addCoordinateTransforms(projection, other.projection, pair(to), pair(from))
  }
  made.push({ projection, reference })
  return projection
}

function codeOf(reference: SpatialReference): string {
  const wkid = standardWkid(reference)
  if (wkid != null) return `EPSG:${wkid}`
  const text = reference.wkt ?? ''
  if (!texts.includes(text)) texts.push(text)
  return `text:${texts.indexOf(text)}`
}
