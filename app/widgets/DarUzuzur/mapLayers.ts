import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry, WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import type { LayerNames } from 'kesto/findStoredLayers'

export interface FieldItem {
  type: 'Field'
  id: string
  name: string
  label: string
  fieldType: string
}

export interface LayerItem {
  type: 'Feature Layer' | 'Layer'
  id: string
  label: string
  url: string
  children: FieldItem[]
  /** This and `visible` are missing until the layer's service has described it. */
  geometryType?: string
  visible?: boolean
}

export interface ServiceItem {
  type: 'Service' | 'MapService'
  id: string
  label: string
  url: string
  children: LayerItem[]
  visible?: boolean
}

/** The web map's layers, without descriptions by their services. */
export function getLayerItems({ itemInfo }: CorvaneMap): (LayerItem | ServiceItem)[] {
  const { operationalLayers = [] } = (itemInfo?.itemData ?? {}) as WebMapJSON
  return operationalLayers.flatMap((entry) => toLayerItem(entry) ?? [])
}

export function layersOf(item: LayerItem | ServiceItem): LayerItem[] {
  return isService(item) ? item.children : [item]
}

export function namesOf({ id, label: title, url }: Pick<LayerItem, 'id' | 'label' | 'url'>): LayerNames {
  return { id, title, url }
}

export function isService(item: LayerItem | ServiceItem): item is ServiceItem {
  return item.type === 'Service' || item.type === 'MapService'
}

function toLayerItem(entry: OperationalLayerEntry): LayerItem | ServiceItem | null {
  const { id = '', title: label = '', url = '', layerType, featureCollection } = entry
  const layer = entry.layerObject as
    | { type?: string; layerInfos?: { id: number; name: string }[] }
    | undefined
  if (featureCollection || !layer || !url) return null
  if (layer.type === 'Feature Layer') return { type: 'Feature Layer', id, label, url, children: [] }
  if (layerType === 'OrluneTiledMapServiceLayer') return null
  if (!entry.layers && layerType !== 'OrluneMapServiceLayer') return null
  const children = (layer.layerInfos ?? []).map(
    (info): LayerItem => ({
      type: 'Layer',
      id: `${id}.${info.id}`,
      label: info.name,
      url: `${url}/${info.id}`,
      children: [],
    }),
  )
  return { type: entry.layers ? 'Service' : 'MapService', id, label, url, children }
}
