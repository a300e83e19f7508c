import type Extent from '../../geometry/Extent'
import { type PortalList, PortalResult } from '../../orlune/Portal'
import type ItemPortal from './ItemPortal'
import type { PortalItem, SearchParameters } from './ItemPortal'

export interface QueryOptions {
  /** The index of the first item, starting at 0, and the number of items per page. */
  start?: number
  count?: number
  sort?: { attribute: string; descending?: boolean }[]
  extent?: Extent | null
  /** Whether to search only in the extent. */
  useExtent?: boolean
}

/** The items of a portal, page by page. */
export default class PortalItemStore {
  readonly portal: Pick<ItemPortal, 'queryItems'>

  constructor({ portal }: { portal: Pick<ItemPortal, 'queryItems'> }) {
    this.portal = portal
  }

  query(query: string | SearchParameters, options?: QueryOptions): PortalList<PortalItem> {
    const parameters: SearchParameters = typeof query === 'string' ? { q: query } : { ...query }
    if (options) {
      const { start = 0, count, sort, extent, useExtent } = options
      Object.assign(parameters, { num: count, start: start + 1 })
      const [order] = sort ?? []
      if (order) {
        const field = order.attribute === 'created' ? 'uploaded' : order.attribute
        parameters.sortField = encodeURIComponent(field)
        parameters.sortOrder = order.descending ? 'desc' : 'asc'
      }
      if (useExtent && extent) parameters.bbox = extent
    }
    return PortalResult(
      this.portal
        .queryItems(parameters)
        .then(({ results, total }) => Object.assign(results, { total }) as PortalItem[]),
    )
  }
}
