import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import Thread from '../thread/Thread'
import conditionOf, { type Selection } from './conditionOf'
import inSlices, { minComparisonsForSlices } from './inSlices'
import { pickNear } from './pickNear'
import Values from './Values'

/** Up to this many bytes of shapes are compared in a moment. */
const maxDirectSize = 100_000

/** Finds records near an area: few shapes are compared directly, and many in a separate thread. */
export default class NearbySearch extends Thread {
  static #instances = new WeakMap<Database, NearbySearch>()

  /** All operations on one database share one instance. */
  static of(database: Database): NearbySearch {
    const instance = NearbySearch.#instances.get(database) ?? new NearbySearch(database)
    NearbySearch.#instances.set(database, instance)
    return instance
  }

  private constructor(private database: Database) {
    super('nearby search', new URL('./pickNear.ts', import.meta.url), {
      maxMemory: 1500,
      taskTimeout: 30_000,
      idleTimeout: 60_000,
    })
  }

  /** The IDs of records whose edges are close enough to the edge of a selection's area. */
  find(layer: LayerEntry, { area, ...conditions }: Selection): Promise<number[]> {
    const { shape, around } = area!
    const edge = Buffer.from(shape, 'hex')
    const nearbySelection = {
      ...conditions,
      area: { shape: around!.box },
      spatialRel: 'corvaneSpatialRelEnvelopeIntersects',
    }
    const values = new Values()
    const condition = conditionOf(layer, nearbySelection, values)
    const count = values.list.length
    // `+ 0` makes the database search by location, which is faster than by ID.
    const text = `SELECT string_agg("OBJECTID"::text, ',') AS ids,
        encode(string_agg(ST_AsBinary(shape), ''), 'base64') AS shapes
      FROM ${quote(layer.table!)}
      WHERE ${condition} AND "OBJECTID" + 0 BETWEEN $${count + 1}::int AND $${count + 2}::int`
    return inSlices(this.database, layer.table!, minComparisonsForSlices, async (...range) => {
      const [{ ids, shapes }] = await this.database.query<{ ids: string | null; shapes: string }>(text, [
        ...values.list,
        ...range,
      ])
      if (!ids) return []
      const args = [edge, Buffer.from(shapes, 'base64'), around!.distance] as const
      const isSmall = edge.length + shapes.length < maxDirectSize
      const isNear = isSmall ? pickNear(...args) : await this.call<boolean[]>(['pickNear'], [...args])
      return ids
        .split(',')
        .map(Number)
        .filter((_, index) => isNear[index])
    })
  }
}
