import { unreadable } from 'corvane/io/answer'
import type { FieldJSON } from 'corvane/layers/Field'
import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry, WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import readDescription from 'corvane/readDescription'
import type { LayerNames } from 'kesto/findStoredLayers'
import Evented from 'toolkit/Evented'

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
  /** Both only once the layer's service has described it. */
  geometryType?: string
  visible?: boolean
}

interface ServiceItem {
  type: 'Service' | 'MapService'
  id: string
  label: string
  url: string
  children: LayerItem[]
  visible?: boolean
}

export interface LayerStore {
  data: { identifier: 'id'; label: 'label'; items: (LayerItem | ServiceItem)[] }
}

interface Options {
  /** Only layers of these kinds. */
  geometryTypes?: string[]
  /** Leaves the fields out. */
  layersOnly?: boolean
}

const kinds = ['Integer', 'SmallInteger', 'Double', 'Single', 'String', 'Date', 'Geometry', 'OID', 'Blob']
const validFieldTypes = [...kinds, 'GlobalID', 'Raster', 'GUID', 'XML'].map(
  (kind) => `corvaneFieldType${kind}`,
)

/** Milliseconds that a service has to describe a layer. */
const patience = 15_000

/** The layers of the web map whose features can be asked for, as their services describe them. */
export default class LayerDetails extends Evented<{ complete: LayerStore }> {
  constructor(
    private map: CorvaneMap,
    private options: Options = {},
  ) {
    super()
  }

  async getAllMapLayers(): Promise<LayerStore> {
    const all = itemsOf(this.map)
    await Promise.all(all.flatMap(layersOf).map((layer) => this._getLayerInfo(layer)))
    for (const item of all) {
      if (!isService(item) || !item.children.length) continue
      item.children = item.children.filter(isOffered)
      if (!item.children.length) item.visible = false
    }
    const store: LayerStore = {
      data: { identifier: 'id', label: 'label', items: all.filter(isOffered) },
    }
    this.emit('complete', store)
    return store
  }

  /** A layer whose service doesn't answer stays as it is. */
  async _getLayerInfo(layer: LayerItem): Promise<void> {
    const { geometryTypes, layersOnly } = this.options
    try {
      const { type, fields, geometryType } = await readDescription<{
        type?: string
        fields?: FieldJSON[] | null
        geometryType?: string
      }>(layer.url, { timeout: patience })
      if (!type && !geometryType) throw new Error(unreadable)
      if (!layersOnly) layer.children = (fields ?? []).flatMap((field) => fieldItem(field, layer))
      layer.geometryType = geometryType ?? ''
      layer.visible = !geometryTypes || geometryTypes.includes(layer.geometryType)
    } catch (error) {
      console.error(`"${layer.label}" could not be described.`, error)
    }
  }
}

/** The web map's layers, as far as it knows them itself. */
export function itemsOf({ itemInfo }: CorvaneMap): (LayerItem | ServiceItem)[] {
  const { operationalLayers = [] } = (itemInfo?.itemData ?? {}) as WebMapJSON
  return operationalLayers.flatMap((entry) => itemOf(entry) ?? [])
}

export function layersOf(item: LayerItem | ServiceItem): LayerItem[] {
  return isService(item) ? item.children : [item]
}

export function namesOf({ id, label: title, url }: Pick<LayerItem, 'id' | 'label' | 'url'>): LayerNames {
  return { id, title, url }
}

function isService(item: LayerItem | ServiceItem): item is ServiceItem {
  return item.type === 'Service' || item.type === 'MapService'
}

function isOffered({ visible }: { visible?: boolean }): boolean {
  return visible !== false
}

function itemOf(entry: OperationalLayerEntry): LayerItem | ServiceItem | null {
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

function fieldItem({ name, alias = name, type }: FieldJSON, layer: LayerItem): FieldItem[] {
  if (!validFieldTypes.includes(type)) return []
  return [{ type: 'Field', id: `${layer.id}.${name}`, name, label: alias, fieldType: type }]
}
