import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry } from 'corvane/orlune/webMap/WebMap'
import findStoredLayers from 'kesto/findStoredLayers'
import removeOwnHost from 'kesto/utils/removeOwnHost'
import type { ReportLayer } from './ReportConfig'

/** The web map's layers for which errors can be reported, with their stored settings. */
export function getReportableLayers(map: CorvaneMap, stored: ReportLayer[] = []): ReportLayer[] {
  const entries = findStoredEntries(map, stored)
  return getOperationalLayers(map).flatMap((entry) => {
    const { id = '', title = '', url, layerType = 'OrluneMapServiceLayer' } = entry
    // Other layers, such as WMS, can have a URL on a map server, too.
    const isMapService = url?.includes('MapServer', 1) && layerType.startsWith('Orlune')
    if (!isMapService && layerType !== 'OrluneFeatureLayer') return []
    const storedLayer = stored[entries.indexOf(entry)]
    const { show = true } = storedLayer ?? {}
    const current = { label: title, id, alias: aliasOf(storedLayer, title), show, layerType }
    return { ...storedLayer, ...current, ...(url && { url: removeOwnHost(url) }) }
  })
}

/** A layer that users can select, with its entry in the web map. Without a web map, there is no entry. */
export interface SelectableLayer extends ReportLayer {
  entry?: OperationalLayerEntry
}

/**
 * The stored layers that users can select. If none are stored or the map lacks any, uses the map's current layers.
 */
export function selectableLayers(map: CorvaneMap, stored: ReportLayer[] = []): SelectableLayer[] {
  const areOnMap = !map.itemInfo || (stored.length > 0 && findStoredEntries(map, stored).every(Boolean))
  const layers = areOnMap ? stored : getReportableLayers(map, stored)
  const entries = findStoredEntries(map, layers)
  return layers
    .map((layer, index): SelectableLayer => {
      const entry = entries[index]
      return entry
        ? { ...layer, alias: aliasOf(layer, entry.title), url: entry.url ?? layer.url, entry }
        : layer
    })
    .filter(({ show, entry }) => show === true && (entry || !map.itemInfo))
}

export function missingLayerNames(map: CorvaneMap, stored: ReportLayer[] = []): string[] {
  const entries = findStoredEntries(map, stored)
  const names = stored
    .filter(({ show }, index) => show === true && !entries[index])
    .map(({ label, alias }) => label || alias)
  return names.filter(
    (name) => map.itemInfo && !getOperationalLayers(map).some(({ title }) => title === name),
  )
}

/** The name that the author gave the layer, or else its current title. */
function aliasOf({ alias, label }: Partial<ReportLayer> = {}, title = ''): string {
  return alias && alias !== label ? alias : title
}

/** The web map's entry for each of the stored layers. */
export function findStoredEntries(
  map: CorvaneMap,
  stored: ReportLayer[],
): (OperationalLayerEntry | undefined)[] {
  const records = stored.map(({ id, label: title, url }) => ({ id, title, url }))
  return findStoredLayers(records, getOperationalLayers(map), (entry) => entry)
}

function getOperationalLayers({ itemInfo }: CorvaneMap): OperationalLayerEntry[] {
  return itemInfo?.itemData.operationalLayers ?? []
}
