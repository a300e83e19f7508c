import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import { fromGeoJson, type GeometryJson, toGeoJson } from '../geometry/json'
import conditionOf from '../layers/conditionOf'
import querySelection from '../layers/querySelection'
import Values from '../layers/Values'
import type { Attributes } from './drawing/types'
import { selectionOf, storedSrid, type Time } from './readRecords'
import type { SelectedLayer } from './selectLayers'

export interface Search {
  /** Where to search. If omitted, records can be anywhere. */
  geometry?: GeometryJson
  srid: number
  /** How far around the geometry to search, in units of its reference system. */
  distance?: number
  outSrid: number
  time?: Time
  /** An additional condition for each layer. */
  condition?: (layer: LayerEntry, values: Values) => string | undefined
  maxResults?: number
  /** Whether to return only the records of the topmost layer that has any. */
  topmost?: boolean
  /** How much geometries can be simplified. */
  offset?: number
  precision?: number
}

export interface FoundRecord {
  layer: LayerEntry
  attributes: Attributes
  geometry?: GeometryJson
}

/** Finds records of several layers at one location. Those of the topmost layer come first. */
export default async function identifyAt(
  database: Database,
  layers: SelectedLayer[],
  search: Search,
): Promise<FoundRecord[]> {
  const maxResults = search.maxResults ?? 1000
  const area = search.geometry && (await areaAround(database, search.geometry, search))
  const searchOne = (selected: SelectedLayer) => searchLayer(database, selected, search, area, maxResults)
  // Search all layers at once. One after the other, each would have to wait behind other users' requests.
  if (!search.topmost) return (await Promise.all(layers.map(searchOne))).flat().slice(0, maxResults)
  for (const selected of layers) {
    const found = await searchOne(selected)
    if (found.length) return found
  }
  return []
}

/** The area around a geometry, in the reference system of all tables. Computing it may take long. */
async function areaAround(
  database: Database,
  geometry: GeometryJson,
  { srid, distance = 0 }: Search,
): Promise<string> {
  const geometryJson = JSON.stringify(toGeoJson(geometry))
  const [{ area }] = await database.compute<{ area: string }>(
    `SELECT ST_AsHEXEWKB(ST_Transform(CASE WHEN $3::float8 > 0 THEN ST_Buffer(original, $3::float8, 4) ELSE original END,
      ${storedSrid})) AS area FROM (SELECT ST_SetSRID(ST_GeomFromGeoJSON($1::text), $2::int) AS original) AS original`,
    [geometryJson, srid, distance],
    geometryJson.length / 3,
  )
  return area
}

async function searchLayer(
  database: Database,
  selected: SelectedLayer,
  search: Search,
  area: string | undefined,
  maxResults: number,
): Promise<FoundRecord[]> {
  const { layer } = selected
  const columns = layer.fields!.map(({ name }) => quote(name))
  const rows = await querySelection(database, layer, selectionOf(selected, search.time), (selection) => {
    const values = new Values()
    const conditions = [
      conditionOf(layer, selection, values),
      area && `ST_Intersects(shape, ${values.add(area, 'geometry')})`,
      search.condition?.(layer, values),
    ]
    const projected = `ST_Transform(shape, ${values.add(search.outSrid, 'int')})`
    const shape = search.offset
      ? `ST_SimplifyPreserveTopology(${projected}, ${values.add(search.offset, 'float8')})`
      : projected
    return database.query<Attributes & { shape: string | null }>(
      `SELECT ${columns.join(', ')}, ST_AsGeoJSON(${shape}, ${values.add(search.precision ?? 15, 'int')}, 0) AS shape
      FROM ${quote(layer.table!)} WHERE ${conditions.filter(Boolean).join(' AND ')} LIMIT ${values.add(maxResults, 'int')}`,
      values.list,
    )
  })
  return rows.map(({ shape, ...row }) => ({
    layer,
    attributes: Object.fromEntries(
      Object.entries(row).map(([name, value]) => [
        name,
        (value as unknown) instanceof Date ? Number(value) : value,
      ]),
    ),
    geometry: shape ? fromGeoJson(JSON.parse(shape), layer.geometryType!) : undefined,
  }))
}
