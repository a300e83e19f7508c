import type { PopupFieldInfo, PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import findEditedLayers from 'kesto/findEditedLayers'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { LayerEntry } from './EditConfig'

export interface WebMapField extends PopupFieldInfo {
  /** Whether the service accepts new values. Missing if this isn't a field of the layer. */
  isEditableOnLayer?: boolean
}

/** Copies the fields of a layer's pop-up from the web map, or returns null if it has none. */
export function getFieldInfosFromWebmap(layerId: string, model: LayerInfos): WebMapField[] | null {
  const info = model.getLayerInfoByTopLayerId(layerId)
  const { fieldInfos } = (info?.getPopupInfo() ?? {}) as PopupInfo
  if (!fieldInfos) return null
  const layer = info!.layerObject as Partial<FeatureLayer>
  return structuredClone(fieldInfos).map((field) => {
    const layerField = layer.getField?.(field.fieldName)
    return layerField ? { ...field, isEditableOnLayer: layerField.editable } : field
  })
}

/** The stored settings of layers that this map doesn't have. Layers whose service is unavailable don't count. */
export function missingEntries(map: CorvaneMap, stored: LayerEntry[] = []): LayerEntry[] {
  const layers = findEditedLayers(stored, map)
  return stored.filter((_, index) => layers[index] === undefined)
}

export function nameOf({ featureLayer: { title, id, url } }: LayerEntry): string {
  return title || id || url || ''
}
