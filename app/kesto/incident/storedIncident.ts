import type Geometry from 'corvane/geometry/Geometry'
import { fromJson } from 'corvane/geometry/jsonUtils'
import type { Trace } from 'corvane/layers/features/arrivals'
import store from 'toolkit/store'

/** An incident as it outlasts the map or the page. */
interface StoredIncident {
  /** The text of its geometry, with its type. */
  location: string
  hasBuffer: boolean
  buffer_dist: number
  unit: string
  /** What was saved of it. */
  savedAs?: Trace
}

/** Storage may be full or blocked; the incident goes on without it. Answers whether it is kept. */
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
    console.warn('The incident is not kept.', error)
    return false
  }
}

/** Whether it would be kept. */
export function canStoreIncident(...[key, ...incident]: Parameters<typeof storeIncident>): boolean {
  const trial = `${key}_trial`
  const isKept = storeIncident(trial, ...incident)
  if (isKept) store.remove(trial)
  return isKept
}

/** Once: what can't be read now won't be later. */
export function takeStoredIncident(key: string): (StoredIncident & { geometry: Geometry }) | null {
  const stored = store.get<StoredIncident>(key)
  if (!stored) return null
  try {
    store.set(key, null)
    return { ...stored, geometry: fromJson(JSON.parse(stored.location)) }
  } catch (error) {
    console.warn('The former incident can’t be shown again.', error)
    return null
  }
}
