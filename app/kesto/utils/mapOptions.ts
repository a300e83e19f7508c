import type { MapOptions } from '../AppConfig'

/** What belongs to one web map alone: where it opens and its levels. Another map opens as it is made. */
export function deleteMapOptions(options: MapOptions): void {
  for (const name of ['extent', 'center', 'scale', 'zoom', 'lods', 'camera']) delete options[name]
}
