import { abortable } from 'corvane/deferredUtils'
import Extent from 'corvane/geometry/Extent'
import type Geometry from 'corvane/geometry/Geometry'
import Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import { project } from 'corvane/geometry/projection'
import representativePoint from 'corvane/geometry/representativePoint'
import type Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import readRelated, { type RelatedRecordsResult } from 'corvane/layers/features/readRelated'
import whenLoaded from 'corvane/layers/whenLoaded'
import type CorvaneMap from 'corvane/map'
import { whenProjectable } from 'corvane/map/reproject'

/** How far from a location a point or line may be, in pixels. */
const tolerance = 8

/** Finds the layer's feature at a location, if there is one. */
export async function findFeature(
  layer: FeatureLayer,
  geometry: Geometry,
  map: CorvaneMap,
  signal: AbortSignal,
): Promise<Graphic | undefined> {
  await whenLoaded(layer)
  signal.throwIfAborted()
  const { spatialReference } = map
  const projected = await whenProjectable([geometry.spatialReference, spatialReference], () =>
    project(geometry, spatialReference),
  )
  const point = projected instanceof Polygon ? pointInside(projected) : projected
  // For polygons, search only at the location itself, so as not to find a neighbor.
  const isArea = layer.geometryType === 'corvaneGeometryPolygon'
  const distance = map.getResolution() * (isArea ? 0.001 : tolerance)
  const query = {
    geometry: point instanceof Point ? extentAround(point, distance) : point,
    outFields: ['*'],
    returnGeometry: true,
    outSpatialReference: spatialReference,
  }
  const { features } = await abortable(layer.queryFeatures(query), signal)
  return features[0]
}

/** Reads all records of a table that are related to a feature, no matter how few the service returns at a time. */
export async function findRelated(
  layer: FeatureLayer,
  feature: Graphic,
  { relationShipId, definitionExpression = '' }: { relationShipId: number; definitionExpression?: string },
  signal: AbortSignal,
): Promise<{ records: Graphic[] } & Pick<RelatedRecordsResult, 'isComplete'>> {
  const objectId = feature.attributes[layer.objectIdField] as number
  const query = {
    objectIds: [objectId],
    relationshipId: relationShipId,
    definitionExpression,
    outFields: ['*'],
    returnGeometry: false,
  }
  const { records, isComplete } = await readRelated(layer, query, signal)
  return { records: records.get(String(objectId)) ?? [], isComplete }
}

/** A point inside an area. The centroid of a bent area may be in its neighbor. */
function pointInside(area: Polygon): Geometry {
  const centroid = area.getCentroid()
  return centroid && area.contains(centroid) ? centroid : (representativePoint(area) ?? area)
}

function extentAround({ x, y, spatialReference }: Point, distance: number): Extent {
  return new Extent(x - distance, y - distance, x + distance, y + distance, spatialReference)
}
