import type { LayerInfo } from 'corvane/controls/editing/EditorSettings'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type CorvaneMap from 'corvane/map'
import findEditedLayers from 'kesto/findEditedLayers'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { FieldEntry, LayerEntry } from './EditConfig'
import { getFieldInfosFromWebmap } from './utils'

/** The configured layers that can be edited now. An empty list stands for all layers that support editing. */
export default function layersToEdit(
  configured: LayerEntry[] | undefined,
  map: CorvaneMap,
  model: LayerInfos,
): LayerInfo[] {
  const layers = findEditedLayers(configured ?? [], map)
  const entries = configured?.length
    ? configured.map((entry, index) => completeEntry(entry, layers[index]?.id, model))
    : configured
      ? createEntries(map, model)
      : []
  return entries.flatMap((entry) => {
    const featureLayer = map.getLayer(entry.featureLayer.id ?? '') as FeatureLayer | undefined
    const canEdit = featureLayer?.visible && featureLayer.isEditable?.()
    return canEdit ? [{ ...entry, featureLayer } as LayerInfo] : []
  })
}

/** Entries for all feature layers that come from a service, from the top of the map to the bottom. */
function createEntries(map: CorvaneMap, model: LayerInfos): LayerEntry[] {
  return [...map.graphicsLayerIds].reverse().flatMap((id) => {
    const layer = map.getLayer(id) as Partial<FeatureLayer> | undefined
    if (layer?.type !== 'Feature Layer' || !layer.url) return []
    const fieldInfos = (getFieldInfosFromWebmap(id, model) ?? []).filter(
      ({ visible, isEditable }) => visible || isEditable,
    )
    return [{ featureLayer: { id }, disableGeometryUpdate: false, ...(fieldInfos.length && { fieldInfos }) }]
  })
}

function completeEntry(entry: LayerEntry, id: string | undefined, model: LayerInfos): LayerEntry {
  const webMapFields = (id && getFieldInfosFromWebmap(id, model)) || []
  const { fields } = (model.getLayerInfoByTopLayerId(id ?? '')?.layerObject ?? {}) as Partial<FeatureLayer>
  const { fieldInfos: configured } = withLayerFieldNames(entry, fields)
  const fieldInfos = (configured ?? []).flatMap((field) => {
    const webMapField = webMapFields.find(({ fieldName }) => fieldName === field.fieldName)
    const { label, isEditable } = field
    return isShown(field, webMapField) ? [webMapField ? { ...webMapField, label, isEditable } : field] : []
  })
  return {
    ...entry,
    featureLayer: { ...entry.featureLayer, id },
    fieldInfos: fieldInfos.length ? fieldInfos : configured,
  }
}

/** If the configuration doesn't say whether a field is visible, the web map decides. */
function isShown({ visible, isEditable }: FieldEntry, webMapField?: FieldEntry): boolean {
  if (visible !== undefined) return visible || !!isEditable
  return !webMapField || !!(isEditable || webMapField.isEditable || webMapField.visible)
}
