import type { PopupFieldInfo, PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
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

/** The id of a configured layer; one that is known by its address alone is the lowest on the map with that. */
export function layerIdOf(
  { featureLayer: { id, url } }: LayerEntry,
  layerInfos: LayerInfos,
): string | undefined {
  return id || layerInfos.findAll({ url }).at(-1)?.id
}
