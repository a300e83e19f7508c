import type Geometry from 'corvane/geometry/Geometry'
import { fromJson } from 'corvane/geometry/jsonUtils'
import type { SubmissionKey } from 'corvane/layers/features/submissionKeys'
import store from 'toolkit/store'

/** An incident as the browser stores it, so that it survives a change of the map or a reload of the page. */
interface StoredIncident {
  /** The geometry and its type, as JSON. */
  location: string
  hasBuffer: boolean
  buffer_dist: number
  unit: string
  /** Identifies the record that the incident was saved as. */
  savedAs?: SubmissionKey
}

/** Stores an incident, and returns whether that succeeded. The browser's storage may be full or blocked. */
export function storeIncident(
  key: string,
  geometry: Geometry,
  state: Omit<StoredIncident, 'location'>,
): boolean {
  const location = JSON.stringify({ type: geometry.type, ...geometry.toJson() })
  try {
    store.set(key, { location, ...state })
    return true
  } catch (error) {
    console.warn('The incident could not be stored.', error)
    return false
  }
}

export function canStoreIncident(...[key, ...incident]: Parameters<typeof storeIncident>): boolean {
  const trialKey = `${key}_trial`
  const isStored = storeIncident(trialKey, ...incident)
  if (isStored) store.remove(trialKey)
  return isStored
}

/** Reads a stored incident, and deletes it. If it can't be read now, it can't be read later, either. */
export function takeStoredIncident(key: string): (StoredIncident & { geometry: Geometry }) | null {
  const stored = store.get<StoredIncident>(key)
  if (!stored) return null
  try {
    store.set(key, null)
    return { ...stored, geometry: fromJson(JSON.parse(stored.location)) }
  } catch (error) {
    console.warn('The stored incident could not be restored.', error)
    return null
  }
}
