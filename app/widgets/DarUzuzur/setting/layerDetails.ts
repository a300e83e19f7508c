import { unreadableMessage } from 'corvane/io/readResponse'
import type { FieldJSON } from 'corvane/layers/Field'
import type CorvaneMap from 'corvane/map'
import readDescription from 'corvane/readDescription'
import Evented from 'toolkit/Evented'
import {
  type FieldItem,
  getLayerItems,
  isService,
  type LayerItem,
  layersOf,
  type ServiceItem,
} from '../mapLayers'

export interface LayerStore {
  data: { identifier: 'id'; label: 'label'; items: (LayerItem | ServiceItem)[] }
}

interface Options {
  /** Only layers with these geometry types. */
  geometryTypes?: string[]
  /** Whether to leave out the fields. */
  layersOnly?: boolean
}

const typeNames = ['Integer', 'SmallInteger', 'Double', 'Single', 'String', 'Date', 'Geometry', 'OID', 'Blob']
const validFieldTypes = [...typeNames, 'GlobalID', 'Raster', 'GUID', 'XML'].map(
  (kind) => `corvaneFieldType${kind}`,
)

/** Milliseconds to wait for a service to describe a layer. */
const descriptionTimeout = 15_000

/** The layers of the web map whose features can be queried, with the descriptions by their services. */
export default class LayerDetails extends Evented<{ complete: LayerStore }> {
  constructor(
    private map: CorvaneMap,
    private options: Options = {},
  ) {
    super()
  }

  async getAllMapLayers(): Promise<LayerStore> {
    const all = getLayerItems(this.map)
    await Promise.all(all.flatMap(layersOf).map((layer) => this._getLayerInfo(layer)))
    for (const item of all) {
      if (!isService(item) || !item.children.length) continue
      item.children = item.children.filter(isVisible)
      if (!item.children.length) item.visible = false
    }
    const store: LayerStore = {
      data: { identifier: 'id', label: 'label', items: all.filter(isVisible) },
    }
    this.emit('complete', store)
    return store
  }

  /** Loads a layer's description. If its service doesn't respond, the layer isn't changed. */
  async _getLayerInfo(layer: LayerItem): Promise<void> {
    const { geometryTypes, layersOnly } = this.options
    try {
      const { type, fields, geometryType } = await readDescription<{
        type?: string
        fields?: FieldJSON[] | null
        geometryType?: string
      }>(layer.url, { timeout: descriptionTimeout })
      if (!type && !geometryType) throw new Error(unreadableMessage)
      if (!layersOnly) layer.children = (fields ?? []).flatMap((field) => toFieldItems(field, layer))
      layer.geometryType = geometryType ?? ''
      layer.visible = !geometryTypes || geometryTypes.includes(layer.geometryType)
    } catch (error) {
      console.error(`The description of "${layer.label}" could not be loaded.`, error)
    }
  }
}

function isVisible({ visible }: { visible?: boolean }): boolean {
  return visible !== false
}

function toFieldItems({ name, alias = name, type }: FieldJSON, layer: LayerItem): FieldItem[] {
  if (!validFieldTypes.includes(type)) return []
  return [{ type: 'Field', id: `${layer.id}.${name}`, name, label: alias, fieldType: type }]
}
