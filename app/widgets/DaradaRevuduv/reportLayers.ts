import type { OperationalLayerEntry } from 'corvane/orlune/webMap/WebMap'
import type CorvaneMap from 'corvane/map'
import findStoredLayer from 'kesto/findStoredLayer'
import onPage from 'kesto/utils/onPage'
import type { ReportLayer } from './ReportConfig'

/** The web map's layers that errors can be reported in, with what was stored for them. */
export function reportLayersOf(map: CorvaneMap, stored: ReportLayer[] = []): ReportLayer[] {
  return entriesOf(map).flatMap((entry) => {
    const { id = '', title = '', url, layerType = 'OrluneMapServiceLayer' } = entry
    // Others, such as a WMS, may lie on a map server, too.
    const isMapService = url?.includes('MapServer', 1) && layerType.startsWith('Orlune')
    if (!isMapService && layerType !== 'OrluneFeatureLayer') return []
    const known = stored.find((layer) => entryOf(map, layer) === entry)
    const { alias, show = true } = known ?? {}
    const own = { label: title, id, alias: alias || title, show, layerType }
    return { ...known, ...own, ...(url && { url: onPage(url) }) }
  })
}

/** The layers that people can choose: where nothing was stored for this map, as the settings page shows them. */
export function offeredLayers(map: CorvaneMap, stored: ReportLayer[] = []): ReportLayer[] {
  const isForeign = !stored.some((layer) => entryOf(map, layer))
  const layers = isForeign && entriesOf(map).length ? reportLayersOf(map) : stored
  return layers.filter(({ show }) => show === true)
}

export function entryOf(map: CorvaneMap, { id, label: title, url }: ReportLayer) {
  return findStoredLayer({ id, title, url }, entriesOf(map), (entry) => entry)
}

function entriesOf({ itemInfo }: CorvaneMap): OperationalLayerEntry[] {
  return itemInfo?.itemData.operationalLayers ?? []
}
