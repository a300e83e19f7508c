import type { ExtentJSON, PointJSON } from '../geometry/Geometry'
import Point from '../geometry/Point'
import type { Attributes } from '../graphic'

/** As a geocoding service answers it. */
export interface AddressCandidateJSON {
  /** A text for what was searched, a record of address fields for what lies at a point. */
  address?: string | Record<string, string>
  location: PointJSON
  score?: number
  /** The output fields that were asked for. */
  attributes?: Attributes
  extent?: ExtentJSON | null
}

/** A place that a geocoding service found for an address, or the address that it found for a place. */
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
