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
    const { alias, show = true } = known ?? {}
    const own = { label: title, id, alias: alias || title, show, layerType }
    return { ...known, ...own, ...(url && { url: onPage(url) }) }
  })
}

/** A layer that people can choose, and the web map's entry for it; none where the map has lost it. */
export interface OfferedLayer extends ReportLayer {
  entry?: OperationalLayerEntry
}

/** Where nothing was stored for this map, as the settings page shows them. */
export function offeredLayers(map: CorvaneMap, stored: ReportLayer[] = []): OfferedLayer[] {
  const isForeign = !entriesFor(map, stored).some(Boolean) && entriesOf(map).length > 0
  const layers = isForeign ? reportLayersOf(map) : stored
  const entries = entriesFor(map, layers)
  return layers
    .map((layer, index) => ({ ...layer, entry: entries[index] }))
    .filter(({ show }) => show === true)
}

/** What the web map has for each of the stored layers. */
export function entriesFor(map: CorvaneMap, stored: ReportLayer[]): (OperationalLayerEntry | undefined)[] {
  const records = stored.map(({ id, label: title, url }) => ({ id, title, url }))
  return findStoredLayers(records, entriesOf(map), (entry) => entry)
}

function entriesOf({ itemInfo }: CorvaneMap): OperationalLayerEntry[] {
  return itemInfo?.itemData.operationalLayers ?? []
}
