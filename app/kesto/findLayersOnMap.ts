import type CorvaneMap from 'corvane/map'
import { addressBelow, isSameAddress } from 'corvane/urlUtils'
import findStoredLayers, { type LayerNames } from './findStoredLayers'
import type LayerInfo from './LayerInfos/LayerInfo'
import layersOutOfReach from './layersOutOfReach'

/**
 * For each record of a tool's settings the layer that it was made for, among those that the map shows; null for one
 * whose service doesn't answer now: that isn't gone, and no namesake takes its place.
 */
export default function findLayersOnMap<Layer>(
  stored: LayerNames[],
  layers: Layer[],
  describe: (layer: Layer) => LayerNames,
  map?: CorvaneMap,
): (Layer | null | undefined)[] {
  const away = map ? layersOutOfReach(map) : []
  const all = [
    ...layers.map((layer) => ({ names: describe(layer), layer })),
    ...away.map((names) => ({ names, layer: null })),
  ]
  const found = findStoredLayers(stored, all, ({ names }) => names)
  const isAway = (record: LayerNames) => away.some((service) => isPartOf(record, service))
  return found.map((one, index) => (one ? one.layer : isAway(stored[index]!) ? null : undefined))
}

/** What a layer of the model is called. */
export function namesOf(info: LayerInfo): LayerNames {
  return { id: info.id, title: info.title, url: info.getUrl() }
}

/** A service that doesn't answer can't name its layers. */
function isPartOf({ id, url }: LayerNames, service: LayerNames): boolean {
  const [, number] = /\/(\d+)\/*(\?|$)/.exec(url ?? '') ?? []
  const isBelow = !!number && !!service.url && isSameAddress(url, addressBelow(service.url, number))
  return isBelow || (!!service.id && ['_', '.'].some((dot) => id?.startsWith(service.id + dot)))
}
