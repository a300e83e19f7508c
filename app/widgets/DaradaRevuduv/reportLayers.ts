import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry } from 'corvane/orlune/webMap/WebMap'
import findStoredLayers from 'kesto/findStoredLayers'
import onPage from 'kesto/utils/onPage'
import type { ReportLayer } from './ReportConfig'

/** The web map's layers for which errors can be reported, with their stored settings. */
export function reportLayersOf(map: CorvaneMap, stored: ReportLayer[] = []): ReportLayer[] {
  const entries = entriesFor(map, stored)
  return entriesOf(map).flatMap((entry) => {
    const { id = '', title = '', url, layerType = 'OrluneMapServiceLayer' } = entry
    // Other layers, such as WMS, can have a URL on a map server, too.
    const isMapService = url?.includes('MapServer', 1) && layerType.startsWith('Orlune')
    if (!isMapService && layerType !== 'OrluneFeatureLayer') return []
    const known = stored[entries.indexOf(entry)]
    const { show = true } = known ?? {}
    const own = { label: title, id, alias: aliasOf(known, title), show, layerType }
    return { ...known, ...own, ...(url && { url: onPage(url) }) }
  })
}

/** A layer that users can select, with its entry in the web map. Without a web map, there is no entry. */
export interface OfferedLayer extends ReportLayer {
  entry?: OperationalLayerEntry
}

/**
 * The layers that users can select. If the map lacks any stored ones, these are its current layers, as in the settings.
 */
export function offeredLayers(map: CorvaneMap, stored: ReportLayer[] = []): OfferedLayer[] {
  const isKnown = !map.itemInfo || (stored.length > 0 && entriesFor(map, stored).every(Boolean))
  const layers = isKnown ? stored : reportLayersOf(map, stored)
  const entries = entriesFor(map, layers)
  return layers
    .map((layer, index): OfferedLayer => {
      const entry = entries[index]
      return entry
        ? { ...layer, alias: aliasOf(layer, entry.title), url: entry.url ?? layer.url, entry }
        : layer
    })
    .filter(({ show, entry }) => show === true && (entry || !map.itemInfo))
}

/** The names of configured layers that are missing on the map. */
export function goneLayers(map: CorvaneMap, stored: ReportLayer[] = []): string[] {
  const entries = entriesFor(map, stored)
  const names = stored
    .filter(({ show }, index) => show === true && !entries[index])
    .map(({ label, alias }) => label || alias)
  return names.filter((name) => map.itemInfo && !entriesOf(map).some(({ title }) => title === name))
}

/** The name that the author gave the layer, or else its current title. */
function aliasOf({ alias, label }: Partial<ReportLayer> = {}, title = ''): string {
  return alias && alias !== label ? alias : title
}

/** The web map's entry for each of the stored layers. */
export function entriesFor(map: CorvaneMap, stored: ReportLayer[]): (OperationalLayerEntry | undefined)[] {
  const records = stored.map(({ id, label: title, url }) => ({ id, title, url }))
  return findStoredLayers(records, entriesOf(map), (entry) => entry)
}

function entriesOf({ itemInfo }: CorvaneMap): OperationalLayerEntry[] {
  return itemInfo?.itemData.operationalLayers ?? []
}
