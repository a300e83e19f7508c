import type Geometry from 'corvane/geometry/Geometry'
import { fromJson } from 'corvane/geometry/jsonUtils'

/** An incident as it outlasts the map or the page. */
interface StoredIncident {
  /** The text of its geometry, with its type. */
  location: string
  hasBuffer: boolean
  buffer_dist: number
  unit: string
}

export function storeIncident(
  key: string,
  geometry: Geometry,
  state: Omit<StoredIncident, 'location'>,
): void {
  const location = JSON.stringify({ type: geometry.type, ...geometry.toJson() })
  keep(key, JSON.stringify({ location, ...state }))
}

/** Once: what can't be read now won't be later. */
export function takeStoredIncident(key: string): (StoredIncident & { geometry: Geometry }) | null {
  try {
    const text = localStorage.getItem(key)
    if (!text || text === 'null') return null
    keep(key, 'null')
    const stored = JSON.parse(text) as StoredIncident
    return { ...stored, geometry: fromJson(JSON.parse(stored.location)) }
  } catch (error) {
    console.warn('The former incident can’t be shown again.', error)
    return null
  }
}

/** Storage may be full or blocked; the incident goes on without it. */
function keep(key: string, text: string): void {
  try {
    localStorage.setItem(key, text)
  } catch (error) {
    console.warn('The incident is not kept.', error)
  }
}
