import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import { fromGeoJson, type GeometryJson, toGeoJson } from '../geometry/json'
import Values from '../layers/Values'
import type { ChosenLayer } from './chooseLayers'
import type { Attributes } from './drawing/types'
import { selectionOf, storedSrid, type Time } from './readRecords'

export interface Search {
  /** Where to look; nowhere in particular without it. */
  geometry?: GeometryJson
  srid: number
  /** How far around it, in the units of its system. */
  distance?: number
  outSrid: number
  time?: Time
  /** A further condition on each layer. */
  condition?: (layer: LayerEntry, values: Values) => string | undefined
  most?: number
  /** Only the topmost layer that has something there. */
  topmost?: boolean
  /** How much simpler the geometries may come. */
  offset?: number
  precision?: number
}

export interface Found {
  layer: LayerEntry
  attributes: Attributes
  geometry?: GeometryJson
}

/** The records of several layers at one place, those of the topmost layer first. */
export default async function identifyAt(
  database: Database,
  layers: ChosenLayer[],
  search: Search,
): Promise<Found[]> {
  const most = search.most ?? 1000
  const searchOne = (chosen: ChosenLayer) => searchLayer(database, chosen, search, most)
  // One after the other, they would wait behind others' questions again and again.
  if (!search.topmost) return (await Promise.all(layers.map(searchOne))).flat().slice(0, most)
  for (const chosen of layers) {
    const found = await searchOne(chosen)
    if (found.length) return found
  }
  return []
}

async function searchLayer(
  database: Database,
  chosen: ChosenLayer,
  search: Search,
  most: number,
): Promise<Found[]> {
  const { layer } = chosen
  const values = new Values()
  const conditions = [await selectionOf(database, chosen, search.time, values)]
  if (search.geometry) {
    const place = `ST_SetSRID(ST_GeomFromGeoJSON(${values.add(JSON.stringify(toGeoJson(search.geometry)), 'text')}), ${values.add(search.srid, 'int')})`
    const around = search.distance
      ? `ST_Buffer(${place}, ${values.add(search.distance, 'float8')}, 4)`
      : place
    conditions.push(`ST_Intersects(shape, ST_Transform(${around}, ${storedSrid}))`)
  }
  const own = search.condition?.(layer, values)
  if (own) conditions.push(own)
  const projected = `ST_Transform(shape, ${values.add(search.outSrid, 'int')})`
  const shape = search.offset
    ? `ST_SimplifyPreserveTopology(${projected}, ${values.add(search.offset, 'float8')})`
    : projected
  const columns = layer.fields!.map(({ name }) => quote(name))
  const rows = await database.query<Attributes & { found: string | null }>(
    `SELECT ${columns.join(', ')}, ST_AsGeoJSON(${shape}, ${values.add(search.precision ?? 15, 'int')}, 0) AS found
      FROM ${quote(layer.table!)} WHERE ${conditions.join(' AND ')} LIMIT ${values.add(most, 'int')}`,
    values.list,
  )
  return rows.map(({ found, ...row }) => ({
    layer,
    attributes: Object.fromEntries(
      Object.entries(row).map(([name, value]) => [
        name,
        (value as unknown) instanceof Date ? Number(value) : value,
      ]),
    ),
    geometry: found ? fromGeoJson(JSON.parse(found), layer.geometryType!) : undefined,
  }))
}
