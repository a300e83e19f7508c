import type { PopupFieldInfo } from 'corvane/controls/popup/PopupInfo'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry } from 'corvane/orlune/webMap/WebMap'
import { isSameAddress } from 'corvane/urlUtils'
import findStoredLayers from 'kesto/findStoredLayers'
import type { LayerRecord } from './BatchConfig'

/** A feature layer of the web map, with what that says of it. */
export interface MapLayer {
  id: string
  title: string
  url: string
  layer: FeatureLayer
  /** The fields of its pop-up; all of its own where it has none. */
  fieldInfos: PopupFieldInfo[]
}

/** The web map's feature layers that are there by now, in its order. */
export function featureLayersOf(map: CorvaneMap): MapLayer[] {
  return entriesOf(map).flatMap(({ id = '', title = '', popupInfo }) => {
    const layer = map.getLayer(id) as FeatureLayer | undefined
    if (layer?.type !== 'Feature Layer' || !layer.url || !layer.loaded) return []
    const own = layer.fields.map(({ name, alias }) => ({ fieldName: name, label: alias, visible: true }))
    const fieldInfos = (popupInfo?.fieldInfos ?? own).filter(({ fieldName }) => layer.getField(fieldName))
    return { id, title: title || layer.name || id, url: layer.url, layer, fieldInfos }
  })
}

/** What the web map has for each of the stored records, also where the layer's service hasn't answered yet. */
export function entriesFor(records: LayerRecord[], map: CorvaneMap): (OperationalLayerEntry | undefined)[] {
  const stored = records.map(({ id, name: title, url }) => ({ id, title, url }))
  const isPossible = ({ id = '' }: OperationalLayerEntry) => {
    const layer = map.getLayer(id) as FeatureLayer | undefined
    return !layer?.loaded || layer.type === 'Feature Layer'
  }
  const found = findStoredLayers(stored, entriesOf(map).filter(isPossible), (entry) => entry)
  // Other maps have the same ids: nothing is changed in a layer of which all else is different.
  return found.map((entry, index) => {
    const { title, url } = stored[index]!
    const isSure = title === entry?.title || isSameAddress(url, entry?.url) || !(title || url)
    return isSure ? entry : undefined
  })
}

/** What a record calls its layer. */
export function titleOf({ name, id }: LayerRecord): string {
  return name || id || ''
}

/** Whether users can change what a field holds. */
export function isEditable({ layer }: MapLayer, { fieldName, isEditable }: PopupFieldInfo): boolean {
  return isEditable !== false && !!layer.getField(fieldName)?.editable
}

function entriesOf(map: CorvaneMap) {
  return map.itemInfo?.itemData.operationalLayers ?? []
}
