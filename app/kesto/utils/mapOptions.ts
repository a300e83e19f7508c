import type { MapOptions } from '../AppConfig'

/** Deletes the options that fit only one web map: its initial view and its levels. Another map opens with its own. */
export function deleteMapOptions(options: MapOptions): void {
  for (const name of ['extent', 'center', 'scale', 'zoom', 'lods', 'camera']) delete options[name]
}
