import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import Thread from '../thread/Thread'
import conditionOf, { type Selection } from './conditionOf'
import inSlices, { fewComparisons } from './inSlices'
import { pickNear } from './pickNear'
import Values from './Values'

/** Up to this many bytes of shapes are compared in a moment. */
const light = 100_000

/** Finds records near an area: few shapes are compared directly, and many in a separate thread. */
export default class Surroundings extends Thread {
  static #known = new WeakMap<Database, Surroundings>()

  /** All operations on one database share one instance. */
  static of(database: Database): Surroundings {
    const known = Surroundings.#known.get(database) ?? new Surroundings(database)
    Surroundings.#known.set(database, known)
    return known
  }

  private constructor(private database: Database) {
    super('search for what is near', new URL('./pickNear.ts', import.meta.url), {
      memory: 1500,
      limit: 30_000,
      patience: 60_000,
    })
  }

  /** The IDs of records whose edges are close enough to the edge of a selection's area. */
  find(layer: LayerEntry, { area, ...others }: Selection): Promise<number[]> {
    const { shape, around } = area!
    const edge = Buffer.from(shape, 'hex')
    const near = {
      ...others,
      area: { shape: around!.box },
      spatialRel: 'corvaneSpatialRelEnvelopeIntersects',
    }
    const values = new Values()
    const condition = conditionOf(layer, near, values)
    const count = values.list.length
    // `+ 0` makes the database search by location, which is faster than by ID.
    const text = `SELECT string_agg("OBJECTID"::text, ',') AS ids,
        encode(string_agg(ST_AsBinary(shape), ''), 'base64') AS shapes
      FROM ${quote(layer.table!)}
      WHERE ${condition} AND "OBJECTID" + 0 BETWEEN $${count + 1}::int AND $${count + 2}::int`
    return inSlices(this.database, layer.table!, fewComparisons, async (...range) => {
      const [{ ids, shapes }] = await this.database.query<{ ids: string | null; shapes: string }>(text, [
        ...values.list,
        ...range,
      ])
      if (!ids) return []
      const given = [edge, Buffer.from(shapes, 'base64'), around!.distance] as const
      const isLight = edge.length + shapes.length < light
      const isNear = isLight ? pickNear(...given) : await this.call<boolean[]>(['pickNear'], [...given])
      return ids
        .split(',')
        .map(Number)
        .filter((_, index) => isNear[index])
    })
  }
}
