import type { PopupFieldInfo, PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import editedLayers from 'kesto/editedLayers'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { LayerEntry } from './EditConfig'

export interface WebMapField extends PopupFieldInfo {
  /** Whether the service takes new values; missing for what isn't a field of the layer. */
  isEditableOnLayer?: boolean
}

/** The fields of a layer's pop-up as the web map has them, for the caller to change; null where it has none. */
export function getFieldInfosFromWebmap(layerId: string, layerInfos: LayerInfos): WebMapField[] | null {
  const info = layerInfos.getLayerInfoByTopLayerId(layerId)
  const { fieldInfos } = (info?.getPopupInfo() ?? {}) as PopupInfo
  if (!fieldInfos) return null
  const layer = info!.layerObject as Partial<FeatureLayer>
  return structuredClone(fieldInfos).map((field) => {
    const own = layer.getField?.(field.fieldName)
    return own ? { ...field, isEditableOnLayer: own.editable } : field
  })
}

/** What was stored for layers that this map doesn't have, whether their services answer or not. */
export function goneFrom(map: CorvaneMap, stored: LayerEntry[] = []): LayerEntry[] {
  const layers = editedLayers(stored, map)
  return stored.filter((_, index) => layers[index] === undefined)
}

export function nameOf({ featureLayer: { title, id, url } }: LayerEntry): string {
  return title || id || url || ''
}
