import spanOf from '../../rules/time/spanOf'
import type { LayerEntry, ServiceEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import { objectId } from '../database/fields'
import { readSpatialReference, type SpatialReference } from '../geometry/references'
import { runFor } from '../turns/requesters'
import { coalesce } from './conditionOf'
import type { Extent, TimeExtent } from './describe'
import inSlices from './inSlices'
import { queryExtent } from './query'

const world = { xmin: -20037508.34, ymin: -20037508.34, xmax: 20037508.34, ymax: 20037508.34 }
const worldInDegrees = { xmin: -180, ymin: -90, xmax: 180, ymax: 90 }

/** The extents and time spans of layers. They are measured once, and again when records have changed. */
export default class Extents {
  #cache = new Map<string, { stamp: string; result: Promise<unknown> }>()

  constructor(private database: Database) {}

  getReference(service: ServiceEntry): Promise<SpatialReference> {
    const wkid = service.wkid ?? 102100
    const json = wkid === 102100 ? '{"wkid":102100,"latestWkid":3857}' : String(wkid)
    return readSpatialReference(this.database, json)
  }

  async getLayerExtent(service: ServiceEntry, layer: LayerEntry): Promise<Extent | null> {
    if (!layer.geometryType || layer.broken) return null
    const reference = await this.getReference(service)
    // Measure large tables in slices. Otherwise, the query would be stopped when others are waiting.
    const extents = await this.#getOrMeasure(layer.table!, `${reference.srid}`, () =>
      inSlices(this.database, layer.table!, 0, async (first, last) => {
        const where = [`OBJECTID BETWEEN ${first} AND ${last}`]
        // The slices need the ID field, but not every layer includes it.
        const layerWithId = { ...layer, fields: [objectId] }
        const { extent } = await queryExtent(this.database, layerWithId, { where }, reference)
        return typeof extent.xmin === 'number' ? [extent as Extent] : []
      }),
    )
    return extents.length ? joinExtents(extents) : null
  }

  async getServiceExtent(service: ServiceEntry): Promise<Extent> {
    const extents = await Promise.all(service.layers.map((layer) => this.getLayerExtent(service, layer)))
    const available = extents.filter((extent) => extent !== null)
    const { json, geographic } = await this.getReference(service)
    return available.length
      ? joinExtents(available)
      : { ...(geographic ? worldInDegrees : world), spatialReference: json }
  }

  async getTimeExtent({ table, timeInfo }: LayerEntry): Promise<TimeExtent | undefined> {
    if (!timeInfo || !table) return
    const [begin] = spanOf(timeInfo, quote, coalesce, "'infinity'")
    const last = quote(timeInfo.endTimeField ?? timeInfo.startTimeField)
    const milliseconds = (expression: string) => `(extract(epoch FROM ${expression}) * 1000)::float8`
    const [row] = await this.#getOrMeasure(table, 'time', () =>
      this.database.query<{ first: number | null; last: number | null }>(
        `SELECT ${milliseconds(`min(${begin})`)} AS first,
          ${milliseconds(`greatest(max(${last}), max(${begin}))`)} AS last
        FROM ${quote(table)}`,
      ),
    )
    return row.first === null || row.last === null ? undefined : [row.first, row.last]
  }

  async #getOrMeasure<T>(table: string, name: string, measure: () => Promise<T>): Promise<T> {
    const key = `${table} ${name}`
    const stamp = await this.database.stampOf([table])
    const cached = this.#cache.get(key)
    if (cached?.stamp === stamp) return cached.result as Promise<T>
    const result = runFor(undefined, measure)
    this.#cache.set(key, { stamp, result })
    result.catch(() => this.#cache.delete(key))
    return result
  }
}

function joinExtents(extents: Extent[]): Extent {
  return {
    xmin: Math.min(...extents.map(({ xmin }) => xmin)),
    ymin: Math.min(...extents.map(({ ymin }) => ymin)),
    xmax: Math.max(...extents.map(({ xmax }) => xmax)),
    ymax: Math.max(...extents.map(({ ymax }) => ymax)),
    spatialReference: extents[0].spatialReference,
  }
}
