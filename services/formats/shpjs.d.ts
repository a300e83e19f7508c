declare module 'shpjs' {
  import type { GeoJson } from '../geometry/json'

  export function parseShp(data: Uint8Array): (GeoJson | null)[]
}
