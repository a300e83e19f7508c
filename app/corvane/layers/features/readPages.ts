import request from '../../request'
import type { FeatureSetJSON } from '../../tasks/FeatureSet'
import type Query from '../../tasks/query'
import { addressBelow } from '../../urlUtils'

/** How a layer's service hands out more than it gives at once. */
export interface Paging {
  objectIdField: string
  supportsPagination: boolean
  maxRecordCount: number
}

/** Requests under way at the same time for one question. */
const together = 4

/**
 * Reads all that a question is answered by, page by page, and hands on each page as it comes. Ends early when
 * `take` says that it has enough.
 */
export default async function readPages(
  url: string,
  query: Query,
  paging: Paging,
  signal: AbortSignal,
  take: (page: FeatureSetJSON) => Promise<boolean>,
): Promise<void> {
  const ask = async <T>(content: object) => {
    const all = { f: 'json', ...query.toJson(), ...content }
    const answer = await request<T>({ url: addressBelow(url, 'query'), content: all, signal })
    signal.throwIfAborted()
    return answer
  }
  const { supportsPagination, maxRecordCount, objectIdField } = paging
  // Pages only fit together when they are cut from one order.
  const order = supportsPagination ? { orderByFields: objectIdField } : {}
  const first = await ask<FeatureSetJSON>(order)
  const size = first.features?.length ?? 0
  if (!(await take(first)) || !first.exceededTransferLimit || !size) return

  if (!supportsPagination) {
    const { objectIds } = await ask<{ objectIds: number[] | null }>({ returnIdsOnly: true })
    const slices = slicesOf(objectIds ?? [], Math.min(size, maxRecordCount))
    await inTurns(slices, async (ids) => take(await ask({ where: undefined, objectIds: ids.join() })))
    return
  }
  for (let start = size, width = 1, more = true; more; start += width * size, width = together) {
    const offsets = Array.from({ length: width }, (_, index) => start + index * size)
    const pages = await Promise.all(
      offsets.map((resultOffset) => ask<FeatureSetJSON>({ ...order, resultOffset, resultRecordCount: size })),
    )
    more = !!pages.at(-1)!.exceededTransferLimit
    for (const page of pages) if (!(await take(page))) return
  }
}

async function inTurns<T>(list: T[], act: (entry: T) => Promise<boolean>): Promise<void> {
  for (let start = 0; start < list.length; start += together)
    if (!(await Promise.all(list.slice(start, start + together).map(act))).every(Boolean)) return
}

function slicesOf<T>(list: T[], size: number): T[][] {
  return Array.from({ length: Math.ceil(list.length / size) }, (_, i) => list.slice(i * size, (i + 1) * size))
}
