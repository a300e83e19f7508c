import Point from '../../geometry/Point'
import type Graphic from '../../graphic'
import type { Suggestion } from '../../tasks/locator'
import type { SearchRequest, SourceIndex } from './types'

/** A text, a point, a pair of longitude and latitude, a feature, or a selected suggestion. */
export type SearchQuery =
  | string
  | Point
  | [longitude: number, latitude: number]
  | Graphic
  | (Partial<Suggestion> & { index?: SourceIndex; _objectId?: number | string })
  | SearchRequest

/** What a query searches for, or null if the query is invalid. */
export default function parseQuery(query: SearchQuery | null | undefined): SearchRequest | null {
  if (typeof query === 'string') return { text: query }
  if (query instanceof Point) return { point: query }
  if (Array.isArray(query))
    return query.length === 2 && query.every(Number.isFinite) ? { latlon: [query[0], query[1]] } : null
  if (typeof query !== 'object' || !query) return null
  const { index, text, magicKey, geometry, _objectId } = query as SearchRequest
  const source = index == null ? {} : { index }
  if (magicKey) return { ...source, text, magicKey }
  if (geometry) return { ...source, geometry }
  if (_objectId != null) return { ...source, _objectId }
  return text == null ? null : { ...source, text }
}
