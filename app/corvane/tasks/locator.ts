import type Extent from '../geometry/Extent'
import type { PointJSON } from '../geometry/Geometry'
import type Point from '../geometry/Point'
import { moveToMainWorld } from '../geometry/worlds'
import type { CancellablePromise } from '../request'
import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import AddressCandidate, { type AddressCandidateJSON } from './AddressCandidate'
import Task, { type Callback, type Errback } from './Task'

/** The fields of an address, by the service's names. */
export type AddressFields = Record<string, string | number | null>

/** A completion of the text that the user is typing. */
export interface Suggestion {
  text: string
  /** If it is sent back with the text, the service finds exactly this location. */
  magicKey: string
  isCollection?: boolean
}

/** Which locations are preferred, or found at all. */
interface LocationFilter {
  searchExtent?: Extent | null
  /** Locations near this point come first; `distance` is in meters. */
  location?: Point | null
  distance?: number | null
  categories?: string[] | null
  countryCode?: string | null
}

export interface SuggestParameters extends LocationFilter {
  text: string
  maxSuggestions?: number | null
}

export interface AddressParameters extends LocationFilter {
  address: AddressFields | string
  outFields?: string[] | null
  magicKey?: string | null
  maxLocations?: number | null
  /** Whether the results will be stored, which some services charge for. */
  forStorage?: boolean
}

export interface AddressesParameters {
  addresses: AddressFields[]
  categories?: string[] | null
  countryCode?: string | null
}

interface WithReference {
  spatialReference?: SpatialReferenceJSON
}

/** Uses a geocoding service to find locations for an address, suggestions for a text, and the address of a location. */
export default class Locator extends Task {
  override readonly declaredClass = 'corvane.tasks.Locator'
  /** The coordinate system of the locations in responses. */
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

  /** Finds locations for an address, the most likely one first. */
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
      ...this.#encodeFilter(parameters),
    }
    const read = ({ candidates, spatialReference }: WithReference & { candidates: AddressCandidateJSON[] }) =>
      candidates.map(toCandidate(spatialReference ?? this.outSpatialReference))
    return this.sendAndReport('/findAddressCandidates', this._encode(content), read, {
      hook: 'onAddressToLocationsComplete',
      callback: callback as Callback<[AddressCandidate[]]>,
      errback: errback as Errback,
    })
  }

  /** Suggests completions for a text that the user is typing. */
  suggestLocations(parameters: SuggestParameters): CancellablePromise<Suggestion[]> {
    const { text, maxSuggestions } = parameters
    const content = { text, maxSuggestions, ...this.#encodeFilter(parameters) }
    const read = ({ suggestions }: { suggestions?: Suggestion[] | null }) => suggestions ?? []
    return this.sendAndReport('/suggest', this._encode(content), read, { hook: 'onSuggestLocationsComplete' })
  }

  /** Finds locations for many addresses with one request. */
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
    const read = ({ locations, spatialReference }: WithReference & { locations: AddressCandidateJSON[] }) =>
      locations.map(toCandidate(spatialReference ?? this.outSpatialReference))
    return this.sendAndReport('/geocodeAddresses', this._encode(content), read, {
      hook: 'onAddressesToLocationsComplete',
      callback,
      errback,
    })
  }

  /** Finds the address nearest to a point, within `distance` meters. */
  locationToAddress(
    location: Point | null,
    distance?: number | null,
    callback?: Callback<[AddressCandidate]>,
    errback?: Errback,
  ): CancellablePromise<AddressCandidate> {
    const content = { outSR: this.#outSR, location: this.#normalize(location), distance }
    const read = ({ address, location: point }: { address: Record<string, string>; location: PointJSON }) =>
      new AddressCandidate({ address, location: point, score: 100 })
    return this.sendAndReport('/reverseGeocode', this._encode(content), read, {
      hook: 'onLocationToAddressComplete',
      callback,
      errback,
    })
  }

  get #outSR(): string | null {
    const { outSpatialReference: reference } = this
    return reference && JSON.stringify(SpatialReference.from(reference).toJson())
  }

  #encodeFilter({ searchExtent, location, distance, categories, countryCode }: LocationFilter) {
    return {
      searchExtent: searchExtent && moveToMainWorld(searchExtent),
      location: this.#normalize(location),
      distance: distance || null,
      category: categories?.join(',') || null,
      countryCode: countryCode || null,
    }
  }

  #normalize(point: Point | null | undefined): Point | null | undefined {
    return this.normalization ? point?.normalize() : point
  }
}

function hasAddress(value: AddressParameters | AddressFields): value is AddressParameters {
  return !!value['address']
}

/** The response specifies the coordinate system only once, for all candidates. */
function toCandidate(spatialReference: SpatialReferenceJSON | null) {
  return (json: AddressCandidateJSON) =>
    new AddressCandidate({
      ...json,
      location: { ...json.location, spatialReference: spatialReference ?? json.location.spatialReference },
    })
}
