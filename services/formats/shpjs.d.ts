declare module 'shpjs' {
  import type { GeoJson } from '../geometry/json'

  /** Geometries in degrees, where the text of the reference system is given. */
  export function parseShp(data: Uint8Array, reference?: string): (GeoJson | null)[]
  export function parseDbf(data: Uint8Array, encoding?: string): Record<string, unknown>[]
}
