import addTo from '../addTo'
import type { LayerEntry } from '../catalog/types'
import type Database from '../database/Database'
import type { GeometryTypeName } from '../database/Table'
import { type GeometryJson, kindOf } from '../geometry/json'
import { computeEach } from '../geometry/Operation'
import { type ReferenceJson, readReference } from '../geometry/references'
import boundsOf from './boundsOf'
import type { ChosenLayer } from './chooseLayers'
import type { GivenRecord } from './drawing/records'
import type { Attributes, DrawingInfo, MapSymbol } from './drawing/types'
import { type View, worldOf } from './readMap'
import type { ReadRecords } from './readRecords'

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
export default async function placeFeatures(
  database: Database,
  layers: FeatureLayer[],
  view: View,
): Promise<{ layers: ChosenLayer[]; read: ReadRecords }> {
  const rows = new Map<ChosenLayer, GivenRecord[]>()
  for (const [id, layer] of layers.entries()) {
    const { name, geometryType, drawingInfo, fields, typeIdField, types, features, spatialReference } = layer
    const chosen: ChosenLayer = {
      id,
      where: [],
      timed: false,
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
    const placed = features.filter(({ geometry }) => geometry)
    rows.set(chosen, await rowsOf(database, placed, spatialReference, view))
  }
  return { layers: [...rows.keys()].reverse(), read: async (layer) => rows.get(layer) ?? [] }
}

async function rowsOf(
  database: Database,
  features: FeatureJson[],
  common: ReferenceJson | undefined,
  view: View,
): Promise<GivenRecord[]> {
  const systemOf = ({ geometry }: FeatureJson) => JSON.stringify(geometry!.spatialReference ?? common)
  const groups = groupsOf(features, (feature) => kindOf(feature.geometry!) + systemOf(feature))
  const placed = new Map<FeatureJson, GeometryJson>()
  for (const some of groups.values()) {
    const system = systemOf(some[0])
    const reference = system ? await readReference(database, system, 'spatialReference') : view.reference
    const geometries = some.map(({ geometry }) => geometry!)
    const isThere =
      reference.srid === view.reference.srid || (reference.webMercator && view.reference.webMercator)
    const moved = isThere
      ? geometries
      : await computeEach(
          database,
          geometries,
          'ST_Transform(ST_SetSRID(g, $2::int), $3::int)',
          [reference.srid, view.reference.srid],
          kindOf(geometries[0]),
        )
    for (const [index, feature] of some.entries()) placed.set(feature, moved[index])
  }
  return features.map((feature) => ({
    attributes: (feature.attributes ?? {}) as Attributes,
    geometry: inFirstWorld(placed.get(feature)!, worldOf(view.reference)),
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
function inFirstWorld(geometry: GeometryJson, round: number): GeometryJson {
  if (!round || 'xmin' in geometry) return geometry
  const { xmin, xmax } = boundsOf(pointsOf(geometry))
  const shift = Math.round((xmin + xmax) / 2 / round) * round
  if (!shift || !Number.isFinite(shift)) return geometry
  const line = (points: number[][]) => points.map(([x, y]) => [x - shift, y])
  if ('rings' in geometry) return { rings: geometry.rings.map(line) }
  if ('paths' in geometry) return { paths: geometry.paths.map(line) }
  if ('points' in geometry) return { points: line(geometry.points) }
  return { ...geometry, x: Number(geometry.x) - shift }
}

export function groupsOf<T>(list: T[], keyOf: (item: T) => string | undefined): Map<string | undefined, T[]> {
  const groups = new Map<string | undefined, T[]>()
  for (const item of list) addTo(groups, keyOf(item), item)
  return groups
}
