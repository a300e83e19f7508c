import type { PopupFieldInfo } from 'corvane/controls/popup/PopupInfo'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import findEditedLayers from 'kesto/findEditedLayers'
import type { LayerRecord } from './BatchConfig'

/** A feature layer of the web map, with its title and pop-up fields. */
export interface MapLayer {
  id: string
  title: string
  url: string
  layer: FeatureLayer
  /** The fields of the layer's pop-up, or all of the layer's fields if it has none. */
  fieldInfos: PopupFieldInfo[]
}

/** The web map's feature layers that have loaded so far, in its order. */
export function getFeatureLayers(map: CorvaneMap): MapLayer[] {
  return getOperationalLayers(map).flatMap(({ id = '', title = '', popupInfo }) => {
    const layer = map.getLayer(id) as FeatureLayer | undefined
    if (layer?.type !== 'Feature Layer' || !layer.url || !layer.loaded) return []
    const allFields = layer.fields.map(({ name, alias }) => ({
      fieldName: name,
      label: alias,
      visible: true,
    }))
    const fieldInfos = (popupInfo?.fieldInfos ?? allFields).filter(({ fieldName }) =>
      layer.getField(fieldName),
    )
    return { id, title: title || layer.name || id, url: layer.url, layer, fieldInfos }
  })
}

/**
 * The layer that each record was stored for: null if its service hasn't responded yet, undefined if the map lacks it.
 */
export function findStoredLayers(
  records: LayerRecord[],
  map: CorvaneMap,
): (FeatureLayer | null | undefined)[] {
  const entries = records.map(({ id, name: title, url }) => {
    const sameTitle = getOperationalLayers(map).filter((entry) => entry.title === title)
    // Without a stored URL, the title takes precedence over the ID, which may belong to another layer now.
    const hasWrongId = !url && !!sameTitle.length && sameTitle.every((entry) => entry.id !== id)
    return { featureLayer: { id: hasWrongId ? null : id, title, url } }
  })
  return findEditedLayers(entries, map)
}

/** The name of the layer that a record was stored for. */
export function titleOf({ name, id }: LayerRecord): string {
  return name || id || ''
}

export function isEditable({ layer }: MapLayer, { fieldName, isEditable }: PopupFieldInfo): boolean {
  return isEditable !== false && !!layer.getField(fieldName)?.editable
}

function getOperationalLayers(map: CorvaneMap) {
  return map.itemInfo?.itemData.operationalLayers ?? []
}
