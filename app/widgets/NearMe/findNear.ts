import type Geometry from 'corvane/geometry/Geometry'
import { distance } from 'corvane/geometry/geometryEngine'
import type Polygon from 'corvane/geometry/Polygon'
import { load } from 'corvane/geometry/projection'
import type { Unit } from 'corvane/geometry/unitCodes'
import type Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import { readShownFeatures } from 'corvane/layers/features/shownFeatures'
import whenLoaded from 'corvane/layers/whenLoaded'

/** A place, and the area around it. */
export interface Surroundings {
  place: Graphic
  area: Polygon
}

export interface NearbyFeature {
  feature: Graphic
  distanceToLocation: number
}

/** Finds all features of a layer around a place, the nearest first, even if the service returns few at a time. */
export default async function findNear(
  layer: FeatureLayer,
  { place, area }: Surroundings,
  unit: Unit,
  signal: AbortSignal,
): Promise<{ found: NearbyFeature[]; isComplete: boolean }> {
  await whenLoaded(layer)
  signal.throwIfAborted()
  const { spatialReference } = area
  const center = place.geometry!
  // If a coordinate system is unknown, distances are measured on the map.
  await load(center.spatialReference, spatialReference).catch((error) => console.warn(error))
  const query = {
    geometry: area,
    outFields: ['*'],
    returnGeometry: true,
    outSpatialReference: spatialReference,
  }
  const found: NearbyFeature[] = []
  const pages = readShownFeatures(layer, query, { signal })
  for await (const features of pages)
    for (const feature of features)
      found.push({ feature, distanceToLocation: distance(center, feature.geometry as Geometry, unit) })
  found.sort((a, b) => a.distanceToLocation - b.distanceToLocation)
  return { found, isComplete: pages.isComplete }
}
