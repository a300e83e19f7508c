import addressWithToken from '../io/addressWithToken'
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

type Answer<T> = T[] | { results?: T[]; total?: number }

/**
 * Lets callers count and iterate over the results of a query before they have arrived. Members that the response
 * already has stay, and null and undefined are returned unchanged.
 */
export function PortalResult<T>(answer: PromiseLike<Answer<T>> | Answer<T>): PortalList<T>
export function PortalResult(answer: null | undefined): null | undefined
export function PortalResult(answer: unknown): unknown {
  if (answer == null || typeof answer !== 'object') return answer
  const isPending = 'then' in answer && typeof answer.then === 'function'
  const value = Promise.resolve(answer as Answer<unknown>)
  // Don't change the promise itself, because others may use it, too.
  const result = (isPending ? delegateOf(value) : answer) as Record<string, unknown>
  if (result['total'] == null) {
    const count = (come: Answer<unknown>) => (come as { total?: number })?.total ?? listIn(come).length
    // Count results that are already there now, before they get a `total` themselves.
    const total = isPending ? value.then(count) : Promise.resolve(count(answer as Answer<unknown>))
    // Callers that wait for the list get the error from there.
    total.catch(() => undefined)
    result['total'] = total
  }
  for (const name of operations) {
    result[name] ??= (...args: unknown[]) =>
      PortalResult(
        value.then((come) => (listIn(come)[name] as (...args: unknown[]) => never)(...args)) as never,
      )
  }
  return result
}

function delegateOf(value: Promise<unknown>): object {
  return {
    // biome-ignore lint/suspicious/noThenProperty: the object is awaited like its promise
    then: value.then.bind(value),
    catch: value.catch.bind(value),
    finally: value.finally.bind(value),
  }
}

function listIn(value: Answer<unknown> | null | undefined): unknown[] {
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
    this.url = addressOf(`${portalUrl}content/${userItemUrl ? 'items' : 'listings'}/${itemId}`)
    const info = (name?: string | null) => (name ? addressOf(`${this.url}/info/${name}`) : '')
    const vendorFolder = userItemUrl ? `${portalUrl}portals/self/resources` : `${this.url}/vendorinfo`
    Object.assign(this, {
      commentsUrl: `${this.url}/comments`,
      created: json.created ? new Date(json.created) : null,
      banner: info(json.banner),
      thumbnail: info(json.thumbnail),
      largeThumbnail: info(json.largeThumbnail),
      screenshots: (json.screenshots ?? []).map(info),
      avgRating: json['avgRating'] ?? 0,
      numRatings: json['numRatings'] ?? 0,
      numComments: json['numComments'] ?? 0,
      listingProperties: { ...listingDefaults, ...truthy(json.listingProperties) },
      properties: { ...propertyDefaults, ...truthy(json.properties) },
      vendorName: vendor?.name ?? '',
      vendorThumbnail: vendor?.thumbnail ? addressOf(`${vendorFolder}/${vendor.thumbnail}`) : '',
    })
  }
}

function truthy(record: Record<string, unknown> | null | undefined): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record ?? {}).filter(([, value]) => value))
}

/** Secure pages can't show anything from plain HTTP, and private images need the user's token. */
function addressOf(url: string): string {
  const address = location.protocol === 'https:' ? url.replace(/^http:/i, 'https:') : url
  return addressWithToken(address)
}

export default { PortalResult, PortalListing }
