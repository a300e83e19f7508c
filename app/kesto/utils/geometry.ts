import config from 'corvane/config'
import Extent from 'corvane/geometry/Extent'
import type Geometry from 'corvane/geometry/Geometry'
import Multipoint from 'corvane/geometry/Multipoint'
import type Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import Polyline from 'corvane/geometry/Polyline'
import { geographicToWebMercator } from 'corvane/geometry/webMercatorUtils'
import type CorvaneMap from 'corvane/map'
import GeometryService from 'corvane/tasks/GeometryService'
import ProjectParameters from 'corvane/tasks/ProjectParameters'

export { graphicsExtent } from 'corvane/graphicsUtils'

const families = {
  point: 'point',
  multipoint: 'point',
  polyline: 'line',
  polygon: 'area',
  extent: 'area',
} as const

/** Combines geometries into one. Null if their types or coordinate systems differ. */
export function combineGeometries(geometries?: Geometry[] | null): Geometry | null {
  const [first] = geometries ?? []
  if (!geometries || !first) return null
  if (geometries.length === 1) return first
  const family = families[first.type]
  const isSameKind = geometries.every(
    (geometry) =>
      families[geometry.type] === family && geometry.spatialReference.equals(first.spatialReference),
  )
  if (!family || !isSameKind) return null
  const spatialReference = first.spatialReference.toJson()
  if (family === 'point') {
    const points = (geometries as (Point | Multipoint)[]).flatMap((geometry) =>
      geometry.type === 'point' ? [[geometry.x, geometry.y]] : geometry.points,
    )
    return new Multipoint({ points, spatialReference })
  }
  if (family === 'line') {
    return new Polyline({
      paths: (geometries as Polyline[]).flatMap((geometry) => geometry.paths),
      spatialReference,
    })
  }
  const rings = (geometries as (Polygon | Extent)[]).flatMap((geometry) =>
    geometry.type === 'extent' ? convertExtentToPolygon(geometry).rings : geometry.rings,
  )
  return new Polygon({ rings, spatialReference })
}

export function convertExtentToPolygon(extent: Extent): Polygon {
  return Polygon.fromExtent(extent)
}

/** The URLs of the configured services. */
export function getServices(): { geometryService?: string } {
  const service = config.defaults.geometryService as GeometryService | undefined
  return { geometryService: service?.url }
}

/** The public service, for pages whose portal doesn't specify one. */
export function getOrluneDefaultGeometryService(): GeometryService {
  return new GeometryService('https://utility.orlune.com/orlune/rest/services/Geometry/GeometryServer')
}

interface WebMapResponse {
  itemInfo?: { item?: { extent?: [[number, number], [number, number]] } }
}

/** Moves the map to the extent of its web map item. */
export async function restoreToDefaultWebMapExtent(
  map: CorvaneMap,
  response: WebMapResponse,
  geometryServiceUrl?: string,
): Promise<unknown> {
  if (map?.declaredClass !== 'corvane.Map') throw new Error('Invalid map.')
  if (!response?.itemInfo) throw new Error('Invalid itemInfo')
  const corners = response.itemInfo.item?.extent
  if (!corners) throw new Error('Invalid itemInfo.item.extent')
  const [[xmin, ymin], [xmax, ymax]] = corners
  const extent = new Extent(xmin, ymin, xmax, ymax, 4326)
  const { spatialReference } = map
  if (spatialReference.wkid === 4326) return map.setExtent(extent)
  if (spatialReference.isWebMercator()) return map.setExtent(geographicToWebMercator(extent) as Extent)

  const parameters = new ProjectParameters()
  parameters.geometries = [extent]
  parameters.outSR = spatialReference
  const projected = await geometryServiceAt(geometryServiceUrl)
    .project(parameters)
    .catch((error) => {
      console.error(error)
      throw error
    })
  if (!projected[0]) throw new Error('Invalid projected geometry.')
  return map.setExtent(projected[0] as Extent)
}

function geometryServiceAt(url?: string): GeometryService {
  const configured = config.defaults.geometryService as GeometryService | undefined
  if (configured?.declaredClass === 'corvane.tasks.GeometryService') return configured
  return url?.trim() ? new GeometryService(url.trim()) : getOrluneDefaultGeometryService()
}
