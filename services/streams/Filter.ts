import { columnTypes, quote } from '../database/columns'
import type Database from '../database/Database'
import { toWebMercator } from '../database/wkb'
import conditionOf from '../layers/conditionOf'
import { readSelection } from '../layers/parameters'
import Values from '../layers/Values'
import ServiceFault from '../ServiceFault'
import type Stream from './Stream'
import type { Observation } from './Stream'

/** The filter that a listener sends. */
export interface FilterJson {
  where: string | null
  geometry: object | null
}

/** Selects the observations that a listener wants. */
export type Filter = (observations: Observation[]) => Promise<Observation[]>

export function readFilterJson(json: unknown): FilterJson {
  if (typeof json !== 'object' || !json) throw new ServiceFault(400, 'This isn’t a filter.')
  const { where = null, geometry = null } = json as Record<string, unknown>
  if (where !== null && typeof where !== 'string') throw new ServiceFault(400, 'The clause must be text.')
  if (typeof geometry !== 'object') throw new ServiceFault(400, 'This isn’t a geometry.')
  return { where: where || null, geometry }
}

/** Clauses and areas work like those in a layer's query, because the database evaluates them. */
export default async function compileFilter(
  database: Database,
  { fields, geometryType }: Stream,
  { where, geometry }: FilterJson,
): Promise<Filter | null> {
  if (!where && !geometry) return null
  const layer = { id: 0, name: '', type: 'Feature Layer', fields, geometryType } as const
  const selection = await readSelection(database, layer, {
    where: where ?? '',
    geometry: geometry ? JSON.stringify(geometry) : '',
  })
  const values = new Values()
  const observed = values.add('[]', 'jsonb')
  const columns = fields.map(({ name, type }) => `${quote(name)} ${columnTypes[type]}`)
  const text = `SELECT index FROM jsonb_to_recordset(${observed}) AS observations(index int, x float8, y float8, ${columns}),
    LATERAL (SELECT ST_SetSRID(ST_MakePoint(x, y), 3857) AS shape) AS points
    WHERE ${conditionOf(layer, selection, values)} ORDER BY index`
  const dates = fields.filter(({ type }) => type === 'corvaneFieldTypeDate').map(({ name }) => name)

  const filter: Filter = async (observations) => {
    const rows = observations.map(({ geometry, attributes }, index) => {
      const [x, y] = toWebMercator([geometry.x, geometry.y])
      const timestamps = dates.map((name) => [name, toTimestamp(attributes[name])])
      return { ...attributes, ...Object.fromEntries(timestamps), index, x, y }
    })
    const [, ...others] = values.list
    const found = await database.query<{ index: number }>(text, [JSON.stringify(rows), ...others])
    return found.map(({ index }) => observations[index])
  }
  // Listeners with the same filter share the result.
  let previous: { observations?: Observation[]; found: ReturnType<Filter> } = { found: Promise.resolve([]) }
  return (observations) => {
    if (previous.observations !== observations) previous = { observations, found: filter(observations) }
    return previous.found
  }
}

function toTimestamp(milliseconds: string | number | null): string | null {
  return milliseconds === null ? null : new Date(milliseconds).toISOString().slice(0, -1)
}
