import type CorvaneMap from 'corvane/map'
import { appendPath, isSameUrl } from 'corvane/urlUtils'
import findStoredLayers, { type LayerNames } from './findStoredLayers'
import findUnavailableLayers from './findUnavailableLayers'
import type LayerInfo from './LayerInfos/LayerInfo'

/**
 * Finds the layer on the map that each record of a tool's settings belongs to. If its service doesn't respond, the
 * result is null: the layer may come back, so no other layer of the same name may replace it.
 */
export default function findLayersOnMap<Layer>(
  stored: LayerNames[],
  layers: Layer[],
  describe: (layer: Layer) => LayerNames,
  map?: CorvaneMap,
): (Layer | null | undefined)[] {
  const present = layers.map((layer) => ({ names: describe(layer), layer }))
  const unavailable = (map ? findUnavailableLayers(map) : []).filter(
    ({ id }) => !present.some(({ names }) => names.id === id),
  )
  const isUnavailable = (record: LayerNames) => unavailable.some((service) => isPartOf(record, service))
  // Without this, records without an ID would match another layer of the same name.
  const sublayers = stored.filter((record) => !record.id && isUnavailable(record))
  const all = [...present, ...[...unavailable, ...sublayers].map((names) => ({ names, layer: null }))]
  const found = findStoredLayers(stored, all, ({ names }) => names)
  return found.map((match, index) => (match ? match.layer : isUnavailable(stored[index]!) ? null : undefined))
}

/** The names that are stored with a layer's ID. If someone has changed the ID by hand, the names no longer count. */
export function getStoredNames(id: string, names?: LayerNames): LayerNames {
  return names?.id === id ? names : { id }
}

/** The names of a layer in the layer model. */
export function namesOf(info: LayerInfo): LayerNames {
  return { id: info.id, title: info.title, url: info.getUrl() }
}

/** Whether a record is for a layer of this service. If the service doesn't respond, only the ID and URL can tell. */
function isPartOf({ id, url }: LayerNames, service: LayerNames): boolean {
  const [, number] = /\/(\d+)\/*(\?|$)/.exec(url ?? '') ?? []
  const isSublayer = !!number && !!service.url && isSameUrl(url, appendPath(service.url, number))
  return (
    isSublayer || (!!service.id && ['_', '.'].some((separator) => id?.startsWith(service.id + separator)))
  )
}
