import addressWithToken from '../io/addressWithToken'
import kernel from '../kernel'

/** A result that can be used as a list before it is there. */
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
 * Lets the answer of a query be counted and gone through before it has come. What is given keeps the members that
 * it has; nothing stays nothing.
 */
export function PortalResult<T>(answer: PromiseLike<Answer<T>> | Answer<T>): PortalList<T>
export function PortalResult(answer: null | undefined): null | undefined
export function PortalResult(answer: unknown): unknown {
  if (answer == null || typeof answer !== 'object') return answer
  const isPending = 'then' in answer && typeof answer.then === 'function'
  const value = Promise.resolve(answer as Answer<unknown>)
  // The promise itself stays as it is; others may hold it, too.
  const result = (isPending ? delegateOf(value) : answer) as Record<string, unknown>
  if (result['total'] == null) {
    const count = (come: Answer<unknown>) => (come as { total?: number })?.total ?? listIn(come).length
    // What is there already is counted before it gets a total of its own.
    const total = isPending ? value.then(count) : Promise.resolve(count(answer as Answer<unknown>))
    // Who waits for the list hears of a failure there.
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
    // biome-ignore lint/suspicious/noThenProperty: it stands for the promise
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

/** An offer of a portal's marketplace, with whole addresses in the place of names. */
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

/** A secure page shows nothing that comes over plain http; a private picture needs the reader's token. */
function addressOf(url: string): string {
  const address = location.protocol === 'https:' ? url.replace(/^http:/i, 'https:') : url
  return addressWithToken(address)
}

export default { PortalResult, PortalListing }
