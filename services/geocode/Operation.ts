import type Database from '../database/Database'
import type Geocoder from './Geocoder'
import type { LocatorName } from './locators'

/** A request to a geocode service. */
export interface GeocodeCall {
  database: Database
  geocoder: Geocoder
  locator: LocatorName
  /** By their names in lower case. */
  parameters: Record<string, string | undefined>
  /** Whether the client has disconnected. */
  isGone(): boolean
}

/** An operation of a geocode service: takes a request, and resolves to the record to respond with. */
export type Operation = (call: GeocodeCall) => Promise<object>
