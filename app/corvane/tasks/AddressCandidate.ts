import type { ExtentJSON, PointJSON } from '../geometry/Geometry'
import Point from '../geometry/Point'
import type { Attributes } from '../graphic'

/** A candidate in a geocoding service's response. */
export interface AddressCandidateJSON {
  /** A text for a search; address fields for the address of a point. */
  address?: string | Record<string, string>
  location: PointJSON
  score?: number
  /** The output fields that were requested. */
  attributes?: Attributes
  extent?: ExtentJSON | null
}

/** A location that a geocoding service found for an address, or the address that it found for a location. */
export default class AddressCandidate {
  readonly declaredClass = 'corvane.tasks.AddressCandidate'
  declare address: string | Record<string, string>
  location: Point
  declare score: number
  declare attributes: Attributes
  declare extent?: ExtentJSON | null

  constructor(json: AddressCandidateJSON) {
    Object.assign(this, json)
    this.location = new Point(json.location)
  }
}
