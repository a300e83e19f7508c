import spanOf from '../../rules/time/spanOf'
import type { LayerEntry, ServiceEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import { objectId } from '../database/fields'
import { type Reference, readReference } from '../geometry/references'
import { runFor } from '../turns/requesters'
import { coalesce } from './conditionOf'
import type { Extent, TimeExtent } from './describe'
import inSlices from './inSlices'
import { queryExtent } from './query'

const world = { xmin: -20037508.34, ymin: -20037508.34, xmax: 20037508.34, ymax: 20037508.34 }
const worldInDegrees = { xmin: -180, ymin: -90, xmax: 180, ymax: 90 }

/** The extents and time spans of layers. They are measured once, and again when records have changed. */
export default class Extents {
  #known = new Map<string, { stamp: string; answer: Promise<unknown> }>()

  constructor(private database: Database) {}

  reference(service: ServiceEntry): Promise<Reference> {
    const wkid = service.wkid ?? 102100
    const json = wkid === 102100 ? '{"wkid":102100,"latestWkid":3857}' : String(wkid)
    return readReference(this.database, json)
  }

  async layer(service: ServiceEntry, layer: LayerEntry): Promise<Extent | null> {
    if (!layer.geometryType || layer.broken) return null
    const reference = await this.reference(service)
    // Measure large tables in slices. Otherwise, the query would be stopped when others are waiting.
    const extents = await this.#once(layer.table!, `${reference.srid}`, () =>
      inSlices(this.database, layer.table!, 0, async (first, last) => {
        const where = [`OBJECTID BETWEEN ${first} AND ${last}`]
        // The slices need the ID field, but not every layer includes it.
        const asked = { ...layer, fields: [objectId] }
        const { extent } = await queryExtent(this.database, asked, { where }, reference)
        return typeof extent.xmin === 'number' ? [extent as Extent] : []
      }),
    )
    return extents.length ? around(extents) : null
  }

  async service(service: ServiceEntry): Promise<Extent> {
    const extents = await Promise.all(service.layers.map((layer) => this.layer(service, layer)))
    const found = extents.filter((extent) => extent !== null)
    const { json, geographic } = await this.reference(service)
    return found.length ? around(found) : { ...(geographic ? worldInDegrees : world), spatialReference: json }
  }

  async time({ table, timeInfo }: LayerEntry): Promise<TimeExtent | undefined> {
    if (!timeInfo || !table) return
    const [begin] = spanOf(timeInfo, quote, coalesce, "'infinity'")
    const last = quote(timeInfo.endTimeField ?? timeInfo.startTimeField)
    const milliseconds = (expression: string) => `(extract(epoch FROM ${expression}) * 1000)::float8`
    const [row] = await this.#once(table, 'time', () =>
      this.database.query<{ first: number | null; last: number | null }>(
        `SELECT ${milliseconds(`min(${begin})`)} AS first,
          ${milliseconds(`greatest(max(${last}), max(${begin}))`)} AS last
        FROM ${quote(table)}`,
      ),
    )
    return row.first === null || row.last === null ? undefined : [row.first, row.last]
  }

  async #once<T>(table: string, what: string, measure: () => Promise<T>): Promise<T> {
    const key = `${table} ${what}`
    const stamp = await this.database.stampOf([table])
    const known = this.#known.get(key)
    if (known?.stamp === stamp) return known.answer as Promise<T>
    const answer = runFor(undefined, measure)
    this.#known.set(key, { stamp, answer })
    answer.catch(() => this.#known.delete(key))
    return answer
  }
}

function around(extents: Extent[]): Extent {
  return {
    xmin: Math.min(...extents.map(({ xmin }) => xmin)),
    ymin: Math.min(...extents.map(({ ymin }) => ymin)),
    xmax: Math.max(...extents.map(({ xmax }) => xmax)),
    ymax: Math.max(...extents.map(({ ymax }) => ymax)),
    spatialReference: extents[0].spatialReference,
  }
}
