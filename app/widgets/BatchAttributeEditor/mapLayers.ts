import type { PopupFieldInfo } from 'corvane/controls/popup/PopupInfo'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import { isSameAddress } from 'corvane/urlUtils'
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

/** Whether a stored record is about the layer. Maps share ids: they only tell namesakes apart. */
export function isAbout(record: LayerRecord, entry: MapLayer, map: CorvaneMap): boolean {
  const isTheVery = ({ id }: { id?: string }) => id === record.id
  return (
    isNamed(record, entry) &&
    (isTheVery(entry) || !entriesOf(map).some((one) => isTheVery(one) && isNamed(record, one)))
  )
}

/** Whether a record is about a layer that the web map has, but whose service hasn't answered. */
export function isAwaited(record: LayerRecord, map: CorvaneMap): boolean {
  return entriesOf(map).some((entry) => isNamed(record, entry) && !map.getLayer(entry.id ?? '')?.loaded)
}

function isNamed(
  { id, name, url }: LayerRecord,
  entry: { id?: string; title?: string; url?: string | null },
): boolean {
  if (isSameAddress(url, entry.url)) return true
  return name && entry.title ? name === entry.title : !!id && id === entry.id
}

/** Whether users can change what a field holds. */
export function isEditable({ layer }: MapLayer, { fieldName, isEditable }: PopupFieldInfo): boolean {
  return isEditable !== false && !!layer.getField(fieldName)?.editable
}

function entriesOf(map: CorvaneMap) {
  return map.itemInfo?.itemData.operationalLayers ?? []
}
