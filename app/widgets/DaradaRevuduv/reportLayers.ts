import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry } from 'corvane/orlune/webMap/WebMap'
import findStoredLayers from 'kesto/findStoredLayers'
import onPage from 'kesto/utils/onPage'
import type { ReportLayer } from './ReportConfig'

/** The web map's layers that errors can be reported in, with what was stored for them. */
export function reportLayersOf(map: CorvaneMap, stored: ReportLayer[] = []): ReportLayer[] {
  const entries = entriesFor(map, stored)
  return entriesOf(map).flatMap((entry) => {
    const { id = '', title = '', url, layerType = 'OrluneMapServiceLayer' } = entry
    // Others, such as a WMS, may lie on a map server, too.
    const isMapService = url?.includes('MapServer', 1) && layerType.startsWith('Orlune')
    if (!isMapService && layerType !== 'OrluneFeatureLayer') return []
    const known = stored[entries.indexOf(entry)]
    const { show = true } = known ?? {}
    const own = { label: title, id, alias: aliasOf(known, title), show, layerType }
    return { ...known, ...own, ...(url && { url: onPage(url) }) }
  })
}

/** A layer that people can choose, and the web map's entry for it; none where there is no web map. */
export interface OfferedLayer extends ReportLayer {
  entry?: OperationalLayerEntry
}

/** Where the map has lost some that were stored, those that it has now, as the settings page shows them. */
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

/** What people could report errors in, had the map not lost it. */
export function goneLayers(map: CorvaneMap, stored: ReportLayer[] = []): string[] {
  const entries = entriesFor(map, stored)
  const names = stored
    .filter(({ show }, index) => show === true && !entries[index])
    .map(({ label, alias }) => label || alias)
  return names.filter((name) => map.itemInfo && !entriesOf(map).some(({ title }) => title === name))
}

/** As the author called it; else it goes by its title, also by a new one. */
function aliasOf({ alias, label }: Partial<ReportLayer> = {}, title = ''): string {
  return alias && alias !== label ? alias : title
}

/** What the web map has for each of the stored layers. */
export function entriesFor(map: CorvaneMap, stored: ReportLayer[]): (OperationalLayerEntry | undefined)[] {
  const records = stored.map(({ id, label: title, url }) => ({ id, title, url }))
  return findStoredLayers(records, entriesOf(map), (entry) => entry)
}

function entriesOf({ itemInfo }: CorvaneMap): OperationalLayerEntry[] {
  return itemInfo?.itemData.operationalLayers ?? []
}
