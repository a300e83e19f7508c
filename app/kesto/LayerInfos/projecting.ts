import config from 'corvane/config'
import commonExtent, { isWide } from 'corvane/geometry/commonExtent'
import type Extent from 'corvane/geometry/Extent'
import type Geometry from 'corvane/geometry/Geometry'
import { load, project } from 'corvane/geometry/projection'
import { geographicToWebMercator, webMercatorToGeographic } from 'corvane/geometry/webMercatorUtils'
import DescribedLayer from 'corvane/layers/features/DescribedLayer'
import { getShownExtent } from 'corvane/layers/features/shownFeatures'
import type CorvaneMap from 'corvane/map'
import type GeometryService from 'corvane/tasks/GeometryService'
import ProjectParameters from 'corvane/tasks/ProjectParameters'
import withTimeout from 'toolkit/withTimeout'
import type LayerInfo from './LayerInfo'

/** How long to wait for services to return the extents of a worldwide layer's features, in milliseconds. */
const timeout = 5000

/**
 * Projects a geometry to the map's coordinate system, and returns it in an array. The geometry service is only needed
 * for unusual pairs of systems.
 */
export async function projectToMap<T extends Geometry>(
  geometry: T,
  { spatialReference }: CorvaneMap,
): Promise<T[]> {
  const from = geometry.spatialReference
  if (spatialReference.equals(from)) return [geometry]
  if (spatialReference.isWebMercator() && from.wkid === 4326) return [geographicToWebMercator(geometry) as T]
  if (spatialReference.wkid === 4326 && from.isWebMercator()) return [webMercatorToGeographic(geometry) as T]
  const service = config.defaults.geometryService as GeometryService | undefined
  if (!service) throw new Error('There is no geometry service to project with.')
  const parameters = new ProjectParameters()
  parameters.geometries = [geometry]
  parameters.outSR = spatialReference
  return (await service.project(parameters)) as T[]
}

/** The extent of a layer on its map. If it spans the world, the features may fit a smaller one across the date line. */
export async function extentOnMap(extent: Extent, { map, subtree }: LayerInfo): Promise<Extent[]> {
  const { spatialReference } = map
  const [fullExtent] = await projectToMap(extent, map).catch(async (error) => {
    // Services refuse an extent if its corners can't be projected, even if its sides can.
    await load(extent.spatialReference, spatialReference).catch(() => Promise.reject(error))
    return [project(extent, spatialReference)]
  })
  if (!fullExtent || !isWide(fullExtent)) return fullExtent ? [fullExtent] : []
  const signal = AbortSignal.timeout(timeout)
  const leaves = subtree.filter((info) => info.isLeaf())
  const extents = leaves.map(async (leaf) => {
    const layer = await leaf.getLayerObject()
    // Layers with images may show something everywhere.
    return layer instanceof DescribedLayer ? getShownExtent(layer, spatialReference, signal) : fullExtent
  })
  const featureExtent = await withTimeout(timeout, Promise.all(extents)).then(commonExtent, () => null)
  return [featureExtent ?? fullExtent]
}
