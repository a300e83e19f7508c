import type Database from '../database/Database'
import type Geocoder from './Geocoder'
import type { LocatorName } from './locators'

/** A request to a geocode service. */
export interface GeocodeCall {
  database: Database
  geocoder: Geocoder
  locator: LocatorName
  /** Their names in lower case. */
  parameters: Record<string, string | undefined>
  /** Whether nobody waits for the answer any more. */
  isGone(): boolean
}

/** One operation of a geocode service: a request in, the answer's record out. */
export type Operation = (call: GeocodeCall) => Promise<object>
