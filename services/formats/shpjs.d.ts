declare module 'shpjs' {
  import type { GeoJson } from '../geometry/json'

  export function parseShp(data: Uint8Array): (GeoJson | null)[]
  export function parseDbf(data: Uint8Array, encoding?: string): Record<string, unknown>[]
}
