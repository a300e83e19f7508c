import addToken from '../io/addToken'
import kernel from '../kernel'

/** A result that can be used like a list before it has arrived. */
export interface PortalList<T> extends PromiseLike<unknown> {
  total: Promise<number> | number
  forEach(...args: Parameters<T[]['forEach']>): PortalList<undefined>
  filter(...args: Parameters<T[]['filter']>): PortalList<T>
  map<R>(callback: (value: T, index: number, list: T[]) => R): PortalList<R>
  some(...args: Parameters<T[]['some']>): PromiseLike<boolean>
  every(...args: Parameters<T[]['every']>): PromiseLike<boolean>
}

const operations = ['forEach', 'filter', 'map', 'some', 'every'] as const

type ListResponse<T> = T[] | { results?: T[]; total?: number }

/**
 * Lets callers count and iterate over the results of a query before they have arrived. Members that the response
 * already has stay, and null and undefined are returned unchanged.
 */
export function PortalResult<T>(response: PromiseLike<ListResponse<T>> | ListResponse<T>): PortalList<T>
export function PortalResult(response: null | undefined): null | undefined
export function PortalResult(response: unknown): unknown {
  if (response == null || typeof response !== 'object') return response
  const isPending = 'then' in response && typeof response.then === 'function'
  const promise = Promise.resolve(response as ListResponse<unknown>)
  // Don't change the promise itself, because others may use it, too.
  const result = (isPending ? wrapPromise(promise) : response) as Record<string, unknown>
  if (result['total'] == null) {
    const getTotal = (loaded: ListResponse<unknown>) =>
      (loaded as { total?: number })?.total ?? getList(loaded).length
    // Count results that are already there now, before they get a `total` themselves.
    const total = isPending
      ? promise.then(getTotal)
      : Promise.resolve(getTotal(response as ListResponse<unknown>))
    // Callers that wait for the list get the error from there.
    total.catch(() => undefined)
    result['total'] = total
  }
  for (const name of operations) {
    result[name] ??= (...args: unknown[]) =>
      PortalResult(
        promise.then((loaded) => (getList(loaded)[name] as (...args: unknown[]) => never)(...args)) as never,
      )
  }
  return result
}

function wrapPromise(promise: Promise<unknown>): object {
  return {
    // biome-ignore lint/suspicious/noThenProperty: the object is awaited like its promise
    then: promise.then.bind(promise),
    catch: promise.catch.bind(promise),
    finally: promise.finally.bind(promise),
  }
}

function getList(value: ListResponse<unknown> | null | undefined): unknown[] {
  if (Array.isArray(value)) return value
  return value?.results ?? []
}

interface ListingJSON {
  itemId: string
  created?: number | null
  banner?: string | null
  thumbnail?: string | null
  largeThumbnail?: string | null
  screenshots?: string[] | null
  listingProperties?: Record<string, unknown> | null
  properties?: Record<string, unknown> | null
  vendor?: { name?: string; thumbnail?: string | null } | null
  userItemUrl?: string | null
  [member: string]: unknown
}

const listingDefaults = { priceDesc: '', creditsPerTransaction: 0, listingAccess: 'private' }
const propertyDefaults = { systemRequirements: '', termsAndConditions: '', version: '1.0' }

/** An offer in a portal's marketplace, with full URLs instead of file names. */
export class PortalListing {
  [member: string]: unknown
  id: string
  url: string

  constructor(json: ListingJSON, portalUrl = `${kernel._orluneUrl}/`) {
    Object.assign(this, json)
    const { itemId, userItemUrl, vendor } = json
    this.id = itemId
    this.url = toSecureUrl(`${portalUrl}content/${userItemUrl ? 'items' : 'listings'}/${itemId}`)
    const getInfoUrl = (name?: string | null) => (name ? toSecureUrl(`${this.url}/info/${name}`) : '')
    const vendorFolder = userItemUrl ? `${portalUrl}portals/self/resources` : `${this.url}/vendorinfo`
    Object.assign(this, {
      commentsUrl: `${this.url}/comments`,
      created: json.created ? new Date(json.created) : null,
      banner: getInfoUrl(json.banner),
      thumbnail: getInfoUrl(json.thumbnail),
      largeThumbnail: getInfoUrl(json.largeThumbnail),
      screenshots: (json.screenshots ?? []).map(getInfoUrl),
      avgRating: json['avgRating'] ?? 0,
      numRatings: json['numRatings'] ?? 0,
      numComments: json['numComments'] ?? 0,
      listingProperties: { ...listingDefaults, ...omitEmpty(json.listingProperties) },
      properties: { ...propertyDefaults, ...omitEmpty(json.properties) },
      vendorName: vendor?.name ?? '',
      vendorThumbnail: vendor?.thumbnail ? toSecureUrl(`${vendorFolder}/${vendor.thumbnail}`) : '',
    })
  }
}

function omitEmpty(record: Record<string, unknown> | null | undefined): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record ?? {}).filter(([, value]) => value))
}

/** Secure pages can't show anything from plain HTTP, and private images need the user's token. */
function toSecureUrl(url: string): string {
  const secureUrl = location.protocol === 'https:' ? url.replace(/^http:/i, 'https:') : url
  return addToken(secureUrl)
}

export default { PortalResult, PortalListing }
