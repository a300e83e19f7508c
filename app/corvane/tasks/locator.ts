import type Extent from '../geometry/Extent'
import type { PointJSON } from '../geometry/Geometry'
import type Point from '../geometry/Point'
import { inOneWorld } from '../geometry/worlds'
import type { CancellablePromise } from '../request'
import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import AddressCandidate, { type AddressCandidateJSON } from './AddressCandidate'
import Task, { type Callback, type Errback } from './Task'

/** The fields of an address under the names that the service gives them. */
export type AddressFields = Record<string, string | number | null>

/** Completes a text that somebody is typing. */
export interface Suggestion {
  text: string
  /** Finds the very place when it is handed back with the text. */
  magicKey: string
  isCollection?: boolean
}

/** Which places are preferred, or counted at all. */
interface Whereabouts {
  searchExtent?: Extent | null
  /** Places near it come first, with a distance in metres. */
  location?: Point | null
  distance?: number | null
  categories?: string[] | null
  countryCode?: string | null
}

export interface SuggestParameters extends Whereabouts {
  text: string
  maxSuggestions?: number | null
}

export interface AddressParameters extends Whereabouts {
  address: AddressFields | string
  outFields?: string[] | null
  magicKey?: string | null
  maxLocations?: number | null
  /** Whether the places found will be kept, which some services charge for. */
  forStorage?: boolean
}

export interface AddressesParameters {
  addresses: AddressFields[]
  categories?: string[] | null
  countryCode?: string | null
}

interface Located {
  spatialReference?: SpatialReferenceJSON
}

/** Asks a geocoding service: places for an address, completions of a text, the address of a place. */
export default class Locator extends Task {
  override readonly declaredClass = 'corvane.tasks.Locator'
  /** Of the locations in the answers. */
  outSpatialReference: SpatialReference | SpatialReferenceJSON | null = null

  constructor(url: string) {
    super(url)
    this._url.path = this._url.path.replace(/\/+$/, '')
    this._eventMap = {
      'address-to-locations-complete': ['addresses'],
      'addresses-to-locations-complete': ['addresses'],
      'location-to-address-complete': ['address'],
      'suggest-locations-complete': ['suggestions'],
    }
    this.registerConnectEvents()
  }

  setOutSpatialReference(reference: SpatialReference | SpatialReferenceJSON | null): void {
    this.outSpatialReference = reference
  }

  /** The places that an address may mean, the likeliest first. */
  addressToLocations(
    parameters: AddressParameters,
    callback?: Callback<[AddressCandidate[]]>,
    errback?: Errback,
  ): CancellablePromise<AddressCandidate[]>
  addressToLocations(
    address: AddressFields,
    outFields?: string[] | null,
    callback?: Callback<[AddressCandidate[]]>,
    errback?: Errback,
    searchExtent?: Extent | null,
  ): CancellablePromise<AddressCandidate[]>
  addressToLocations(
    first: AddressParameters | AddressFields,
    ...rest: unknown[]
  ): CancellablePromise<AddressCandidate[]> {
    const [parameters, callback, errback] = hasAddress(first)
      ? [first, ...rest]
      : [{ address: first, outFields: rest[0], searchExtent: rest[3] } as AddressParameters, rest[1], rest[2]]
    const { address, outFields, magicKey, maxLocations, forStorage } = parameters
    const content = {
      ...(typeof address === 'string' ? { address } : address),
      outSR: this.#outSR,
      outFields: outFields?.join(',') || null,
      magicKey,
      maxLocations: maxLocations || null,
      forStorage: forStorage || null,
      ...this.#whereabouts(parameters),
    }
    const read = ({ candidates, spatialReference }: Located & { candidates: AddressCandidateJSON[] }) =>
      candidates.map(candidateIn(spatialReference ?? this.outSpatialReference))
    return this.ask('/findAddressCandidates', this._encode(content), read, {
      hook: 'onAddressToLocationsComplete',
      callback: callback as Callback<[AddressCandidate[]]>,
      errback: errback as Errback,
    })
  }

  /** What a text that is still being typed may become. */
  suggestLocations(parameters: SuggestParameters): CancellablePromise<Suggestion[]> {
    const { text, maxSuggestions } = parameters
    const content = { text, maxSuggestions, ...this.#whereabouts(parameters) }
    const read = ({ suggestions }: { suggestions?: Suggestion[] | null }) => suggestions ?? []
    return this.ask('/suggest', this._encode(content), read, { hook: 'onSuggestLocationsComplete' })
  }

  /** Many addresses in one request. */
  addressesToLocations(
    { addresses, categories, countryCode }: AddressesParameters,
    callback?: Callback<[AddressCandidate[]]>,
    errback?: Errback,
  ): CancellablePromise<AddressCandidate[]> {
    const content = {
      category: categories?.join(','),
      sourceCountry: countryCode,
      addresses: JSON.stringify({ records: addresses.map((attributes) => ({ attributes })) }),
      outSR: this.#outSR,
    }
    const read = ({ locations, spatialReference }: Located & { locations: AddressCandidateJSON[] }) =>
      locations.map(candidateIn(spatialReference ?? this.outSpatialReference))
    return this.ask('/geocodeAddresses', this._encode(content), read, {
      hook: 'onAddressesToLocationsComplete',
      callback,
      errback,
    })
  }

  /** The address nearest to a point, if there is one within so many metres. */
  locationToAddress(
    location: Point | null,
    distance?: number | null,
    callback?: Callback<[AddressCandidate]>,
    errback?: Errback,
  ): CancellablePromise<AddressCandidate> {
    const content = { outSR: this.#outSR, location: this.#sent(location), distance }
    const read = ({ address, location: place }: { address: Record<string, string>; location: PointJSON }) =>
      new AddressCandidate({ address, location: place, score: 100 })
    return this.ask('/reverseGeocode', this._encode(content), read, {
      hook: 'onLocationToAddressComplete',
      callback,
      errback,
    })
  }

  get #outSR(): string | null {
    const { outSpatialReference: reference } = this
    return reference && JSON.stringify(SpatialReference.from(reference).toJson())
  }

  #whereabouts({ searchExtent, location, distance, categories, countryCode }: Whereabouts) {
    return {
      searchExtent: searchExtent && inOneWorld(searchExtent),
      location: this.#sent(location),
      distance: distance || null,
      category: categories?.join(',') || null,
      countryCode: countryCode || null,
    }
  }

  #sent(point: Point | null | undefined): Point | null | undefined {
    return this.normalization ? point?.normalize() : point
  }
}

function hasAddress(given: AddressParameters | AddressFields): given is AddressParameters {
  return !!given['address']
}

/** The answer names the system once, for all. */
function candidateIn(spatialReference: SpatialReferenceJSON | null) {
  return (json: AddressCandidateJSON) =>
    new AddressCandidate({
      ...json,
      location: { ...json.location, spatialReference: spatialReference ?? json.location.spatialReference },
    })
}
