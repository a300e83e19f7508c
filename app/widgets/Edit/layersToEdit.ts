import type { LayerInfo } from 'corvane/controls/editing/EditorSettings'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import type CorvaneMap from 'corvane/map'
import editedLayers from 'kesto/editedLayers'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { FieldEntry, LayerEntry } from './EditConfig'
import { getFieldInfosFromWebmap } from './utils'

/** The configured layers that can be edited now. An empty list stands for all layers that support editing. */
export default function layersToEdit(
  configured: LayerEntry[] | undefined,
  map: CorvaneMap,
  layerInfos: LayerInfos,
): LayerInfo[] {
  const layers = editedLayers(configured ?? [], map)
  const entries = configured?.length
    ? configured.map((entry, index) => completed(entry, layers[index]?.id, layerInfos))
    : configured
      ? allLayers(map, layerInfos)
      : []
  return entries.flatMap((entry) => {
    const featureLayer = map.getLayer(entry.featureLayer.id ?? '') as FeatureLayer | undefined
    const isOffered = featureLayer?.visible && featureLayer.isEditable?.()
    return isOffered ? [{ ...entry, featureLayer } as LayerInfo] : []
  })
}

/** Entries for all feature layers that come from a service, from the top of the map to the bottom. */
function allLayers(map: CorvaneMap, layerInfos: LayerInfos): LayerEntry[] {
  return [...map.graphicsLayerIds].reverse().flatMap((id) => {
    const layer = map.getLayer(id) as Partial<FeatureLayer> | undefined
    if (layer?.type !== 'Feature Layer' || !layer.url) return []
    const fieldInfos = (getFieldInfosFromWebmap(id, layerInfos) ?? []).filter(
      ({ visible, isEditable }) => visible || isEditable,
    )
    return [{ featureLayer: { id }, disableGeometryUpdate: false, ...(fieldInfos.length && { fieldInfos }) }]
  })
}

function completed(entry: LayerEntry, id: string | undefined, layerInfos: LayerInfos): LayerEntry {
  const ofWebMap = (id && getFieldInfosFromWebmap(id, layerInfos)) || []
  const { fields } = (layerInfos.getLayerInfoByTopLayerId(id ?? '')?.layerObject ??
    {}) as Partial<FeatureLayer>
  const { fieldInfos: configured } = withLayerFieldNames(entry, fields)
  const fieldInfos = (configured ?? []).flatMap((field) => {
    const known = ofWebMap.find(({ fieldName }) => fieldName === field.fieldName)
    const { label, isEditable } = field
    return isShown(field, known) ? [known ? { ...known, label, isEditable } : field] : []
  })
  return {
    ...entry,
    featureLayer: { ...entry.featureLayer, id },
    fieldInfos: fieldInfos.length ? fieldInfos : configured,
  }
}

/** If the configuration doesn't say whether a field is visible, the web map decides. */
function isShown({ visible, isEditable }: FieldEntry, known?: FieldEntry): boolean {
  if (visible !== undefined) return visible || !!isEditable
  return !known || !!(isEditable || known.isEditable || known.visible)
}
