import type { PopupFieldInfo } from 'corvane/controls/popup/PopupInfo'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import editedLayers from 'kesto/editedLayers'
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

/** The layers that records were stored for; null for one whose service hasn't answered yet. */
export function layersFor(records: LayerRecord[], map: CorvaneMap): (FeatureLayer | null | undefined)[] {
  const entries = records.map(({ id, name: title, url }) => {
    const namesakes = entriesOf(map).filter((entry) => entry.title === title)
    // Where no address is stored, the title counts first: the id is for a layer that bears another one by now.
    const isMisled = !url && !!namesakes.length && namesakes.every((entry) => entry.id !== id)
    return { featureLayer: { id: isMisled ? null : id, title, url } }
  })
  return editedLayers(entries, map)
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
