import addTo from '../addTo'
import type { LayerEntry } from '../catalog/types'
import type Database from '../database/Database'
import type { GeometryTypeName } from '../database/Table'
import { type GeometryJson, kindOf } from '../geometry/json'
import { computeEach } from '../geometry/Operation'
import { type ReferenceJson, readSpatialReference } from '../geometry/references'
import boundsOf from './boundsOf'
import type { InlineRecord } from './drawing/records'
import type { Attributes, DrawingInfo, MapSymbol } from './drawing/types'
import { type View, worldWidthOf } from './readMap'
import type { ReadRecords } from './readRecords'
import type { SelectedLayer } from './selectLayers'

export interface FeatureJson {
  geometry?: GeometryJson & { spatialReference?: ReferenceJson }
  attributes?: Attributes
  /** Replaces the renderer's symbol. */
  symbol?: MapSymbol
}

/** Features that aren't stored in a table, and how they are drawn. */
export interface FeatureLayer extends Pick<LayerEntry, 'fields' | 'typeIdField' | 'types'> {
  name: string
  geometryType?: string
  drawingInfo?: DrawingInfo
  features: FeatureJson[]
  /** For geometries that don't specify their own. */
  spatialReference?: ReferenceJson
}

/** Prepares features from a request or from the result of a task for `paintMap`. The bottom layer comes first. */
export default async function prepareFeatures(
  database: Database,
  layers: FeatureLayer[],
  view: View,
): Promise<{ layers: SelectedLayer[]; read: ReadRecords }> {
  const recordsByLayer = new Map<SelectedLayer, InlineRecord[]>()
  for (const [id, layer] of layers.entries()) {
    const { name, geometryType, drawingInfo, fields, typeIdField, types, features, spatialReference } = layer
    const selected: SelectedLayer = {
      id,
      where: [],
      usesTime: false,
      layer: {
        id,
        name,
        type: 'Feature Layer',
        geometryType: geometryType as GeometryTypeName,
        fields,
        typeIdField,
        types,
      },
      drawingInfo: { ...drawingInfo, renderer: drawingInfo?.renderer ?? {} },
    }
    const located = features.filter(({ geometry }) => geometry)
    recordsByLayer.set(selected, await recordsOf(database, located, spatialReference, view))
  }
  return {
    layers: [...recordsByLayer.keys()].reverse(),
    read: async (layer) => recordsByLayer.get(layer) ?? [],
  }
}

async function recordsOf(
  database: Database,
  features: FeatureJson[],
  defaultReference: ReferenceJson | undefined,
  view: View,
): Promise<InlineRecord[]> {
  const referenceJsonOf = ({ geometry }: FeatureJson) =>
    JSON.stringify(geometry!.spatialReference ?? defaultReference)
  const groups = groupBy(features, (feature) => kindOf(feature.geometry!) + referenceJsonOf(feature))
  const projectedByFeature = new Map<FeatureJson, GeometryJson>()
  for (const group of groups.values()) {
    const referenceJson = referenceJsonOf(group[0])
    const reference = referenceJson
      ? await readSpatialReference(database, referenceJson, 'spatialReference')
      : view.reference
    const geometries = group.map(({ geometry }) => geometry!)
    const isSameReference =
      reference.srid === view.reference.srid || (reference.webMercator && view.reference.webMercator)
    const projected = isSameReference
      ? geometries
      : await computeEach(
          database,
          geometries,
          'ST_Transform(ST_SetSRID(g, $2::int), $3::int)',
          [reference.srid, view.reference.srid],
          kindOf(geometries[0]),
        )
    for (const [index, feature] of group.entries()) projectedByFeature.set(feature, projected[index])
  }
  return features.map((feature) => ({
    attributes: (feature.attributes ?? {}) as Attributes,
    geometry: toFirstWorld(projectedByFeature.get(feature)!, worldWidthOf(view.reference)),
    symbol: feature.symbol ?? undefined,
  }))
}

export function pointsOf(geometry: GeometryJson): number[][] {
  if ('rings' in geometry) return geometry.rings.flat()
  if ('paths' in geometry) return geometry.paths.flat()
  if ('points' in geometry) return geometry.points
  if ('x' in geometry) return [[Number(geometry.x), Number(geometry.y)]]
  const { xmin, ymin, xmax, ymax } = geometry
  return [
    [xmin, ymin],
    [xmax, ymax],
  ]
}

/** Moves a geometry that was drawn beyond the date line back from another copy of the world. */
function toFirstWorld(geometry: GeometryJson, worldWidth: number): GeometryJson {
  if (!worldWidth || 'xmin' in geometry) return geometry
  const { xmin, xmax } = boundsOf(pointsOf(geometry))
  const shift = Math.round((xmin + xmax) / 2 / worldWidth) * worldWidth
  if (!shift || !Number.isFinite(shift)) return geometry
  const shiftLine = (points: number[][]) => points.map(([x, y]) => [x - shift, y])
  if ('rings' in geometry) return { rings: geometry.rings.map(shiftLine) }
  if ('paths' in geometry) return { paths: geometry.paths.map(shiftLine) }
  if ('points' in geometry) return { points: shiftLine(geometry.points) }
  return { ...geometry, x: Number(geometry.x) - shift }
}

export function groupBy<T>(list: T[], keyOf: (item: T) => string | undefined): Map<string | undefined, T[]> {
  const groups = new Map<string | undefined, T[]>()
  for (const item of list) addTo(groups, keyOf(item), item)
  return groups
}
