import spanOf from 'rules/time/spanOf'
import readSortEntry from 'rules/where/readSortEntry'
import readWhere from 'rules/where/readWhere'
import { locale } from 'toolkit/i18n'
import Extent from '../../geometry/Extent'
import { load } from '../../geometry/projection'
import type Graphic from '../../graphic'
import type { Attributes } from '../../graphic'
import type TimeExtent from '../../TimeExtent'
import type Query from '../../tasks/query'
import type Field from '../Field'
import type TimeInfo from '../TimeInfo'

interface QueryableLayer {
  objectIdField: string
  timeInfo: TimeInfo | null
  fields?: Field[]
}

/** Runs a query on features that are in the page itself. */
export default async function queryGraphics(
  graphics: Graphic[],
  query: Partial<Query>,
  { objectIdField, timeInfo, fields }: QueryableLayer,
): Promise<Graphic[]> {
  const { where, objectIds, geometry, timeExtent, orderByFields, start, num } = query
  if (query.outStatistics?.length || query.returnDistinctValues || query.distance)
    throw new Error('Statistics, distinct values, and distances are not supported for features in the page.')
  const ids = objectIds?.length ? new Set(objectIds.map(String)) : null
  const matches = readWhere(where ?? '', fields)
  let results = graphics.filter(
    ({ attributes }) =>
      (!ids || ids.has(String(attributes[objectIdField]))) &&
      (!timeExtent || !timeInfo || isInTime(attributes, timeInfo, timeExtent)) &&
      matches(attributes),
  )
  if (geometry) {
    // Only spatial queries need this module.
    const [{ default: createSpatialTest }] = await Promise.all([
      import('./createSpatialTest'),
      load(geometry.spatialReference),
    ])
    // A view across the date line has features at both ends of the world.
    const parts = geometry instanceof Extent ? geometry.normalize() : [geometry]
    const spatialTests = parts.map((part) => createSpatialTest(query.spatialRelationship, part))
    results = results.filter(
      ({ geometry: shape }) => shape && spatialTests.some((isRelated) => isRelated(shape)),
    )
  }
  if (orderByFields?.length) results.sort(compareBy(orderByFields))
  return start || num ? results.slice(start ?? 0, (start ?? 0) + (num ?? results.length)) : results
}

/** Whether a feature's time, or any part of its time span, is within a time extent. */
export function isInTime(
  attributes: Attributes,
  timeInfo: TimeInfo,
  { startTime, endTime }: TimeExtent,
): boolean {
  const getValue = (field: string) => attributes[field] as number | null | undefined
  const [begin, end] = spanOf(timeInfo, getValue, (a, b) => a ?? b, Infinity)
  if (begin == null || end == null) return false
  return (!endTime || begin <= endTime.getTime()) && (!startTime || end >= startTime.getTime())
}

function compareBy(orders: string[]): (a: Graphic, b: Graphic) => number {
  const fields = orders.map((order) => {
    const { name, descending } = readSortEntry(order)
    return { name, sign: descending ? -1 : 1 }
  })
  const { compare } = new Intl.Collator(locale.current)
  return (a, b) => {
    for (const { name, sign } of fields) {
      const [x, y] = [a.attributes[name], b.attributes[name]] as [number, number]
      if (x === y) continue
      // As in services, features without a value come first, or last in descending order.
      if (x == null || y == null) return x == null ? -sign : sign
      const order = typeof x === 'string' ? compare(x, String(y)) : x - y
      if (order) return order * sign
    }
    return 0
  }
}
