import type CorvaneMap from 'corvane/map'
import { appendPath, isSameAddress } from 'corvane/urlUtils'
import findStoredLayers, { type LayerNames } from './findStoredLayers'
import type LayerInfo from './LayerInfos/LayerInfo'
import unavailableLayers from './unavailableLayers'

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
  const shown = layers.map((layer) => ({ names: describe(layer), layer }))
  const away = (map ? unavailableLayers(map) : []).filter(
    ({ id }) => !shown.some(({ names }) => names.id === id),
  )
  const isAway = (record: LayerNames) => away.some((service) => isPartOf(record, service))
  // Without an id, a namesake would be taken for what a silent service has.
  const parts = stored.filter((record) => !record.id && isAway(record))
  const all = [...shown, ...[...away, ...parts].map((names) => ({ names, layer: null }))]
  const found = findStoredLayers(stored, all, ({ names }) => names)
  return found.map((one, index) => (one ? one.layer : isAway(stored[index]!) ? null : undefined))
}

/** What is stored beside a layer's id holds for that id: who writes another one by hand means that layer. */
export function namesBeside(id: string, names?: LayerNames): LayerNames {
  return names?.id === id ? names : { id }
}

/** What a layer of the model is called. */
export function namesOf(info: LayerInfo): LayerNames {
  return { id: info.id, title: info.title, url: info.getUrl() }
}

/** A service that doesn't answer can't name its layers. */
function isPartOf({ id, url }: LayerNames, service: LayerNames): boolean {
  const [, number] = /\/(\d+)\/*(\?|$)/.exec(url ?? '') ?? []
  const isBelow = !!number && !!service.url && isSameAddress(url, appendPath(service.url, number))
  return isBelow || (!!service.id && ['_', '.'].some((dot) => id?.startsWith(service.id + dot)))
}
