import type OLMap from 'ol/Map'
import type Handle from 'toolkit/Handle'
import type Layer from '../layers/layer'

/**
 * Divides the drawing engine's single list of layers into two stacks: image and tile layers below, graphics layers
 * above. The first ID in each is the bottom layer.
 */
export default class LayerStacks {
  readonly layerIds: string[] = []
  readonly graphicsLayerIds: string[] = []
  #layers = new Map<string, Layer>()
  #handles = new Map<string, Handle>()
  #count = 0

  constructor(private engineMap: OLMap) {}

  get(id: string): Layer | undefined {
    return this.#layers.get(id)
  }

  get all(): Layer[] {
    return [...this.layerIds, ...this.graphicsLayerIds].map((id) => this.#layers.get(id)!)
  }

  /** Reference layers, such as place names, come last, so that nothing covers them. */
  get drawingOrder(): Layer[] {
    const isReference = (layer: Layer) => layer._basemapGalleryLayerType === 'reference'
    return [...this.all.filter((layer) => !isReference(layer)), ...this.all.filter(isReference)]
  }

  /** Adds a layer, on top of its stack unless there is an index. `handle` is removed along with the layer. */
  add(layer: Layer, index: number | undefined, handle: Handle): void {
    const ids = this.#idsOf(layer)
    while (!layer.id || this.#layers.has(layer.id))
      layer.id = `${layer.isGraphicsLayer ? 'graphicsLayer' : 'layer'}${this.#count++}`
    this.#layers.set(layer.id, layer)
    this.#handles.set(layer.id, handle)
    ids.splice(clampIndex(index, ids.length), 0, layer.id)
    this.#updateZIndexes()
  }

  remove(layer: Layer): boolean {
    if (this.#layers.get(layer.id) !== layer) return false
    this.#layers.delete(layer.id)
    this.#handles.get(layer.id)?.remove()
    this.#handles.delete(layer.id)
    const ids = this.#idsOf(layer)
    ids.splice(ids.indexOf(layer.id), 1)
    this.engineMap.removeLayer(layer.engineLayer)
    return true
  }

  /** Returns the layer's new index, or -1 if nothing has changed. */
  reorder(layer: Layer, index: number): number {
    const ids = this.#idsOf(layer)
    const from = ids.indexOf(layer.id)
    const to = clampIndex(index, ids.length - 1)
    if (from < 0 || from === to) return -1
    ids.splice(from, 1)
    ids.splice(to, 0, layer.id)
    this.#updateZIndexes()
    return to
  }

  #idsOf(layer: Layer): string[] {
    return layer.isGraphicsLayer ? this.graphicsLayerIds : this.layerIds
  }

  #updateZIndexes(): void {
    for (const [index, layer] of this.drawingOrder.entries()) layer.engineLayer.setZIndex(index)
  }
}

function clampIndex(index: number | undefined, max: number): number {
  return index == null || !Number.isFinite(index) ? max : Math.min(max, Math.max(0, Math.round(index)))
}
