import commonExtent from 'corvane/geometry/commonExtent'
import type Extent from 'corvane/geometry/Extent'
import type Layer from 'corvane/layers/layer'
import LayerInfo from './LayerInfo'
import type { OperLayer } from './records'

/** Base class for collections, KML, and GeoRSS, which consist of several layers. */
export default abstract class LayerInfoWithLayers extends LayerInfo {
  override init(): void {
    super.init()
    // If all layers are hidden, they were hidden as a whole, which says nothing about their own check boxes.
    if (this.layers.some((layer) => layer.visible)) return
    for (const child of this.newSubLayers)
      child._visible = child._layerOption?.visible ?? this.isChecked(child)
  }

  /** Whether a layer's own check box is selected while all layers are hidden. */
  protected isChecked(_child: LayerInfo): boolean {
    return true
  }

  /** Creates and initializes the children. */
  protected makeChildren(records: OperLayer[]): LayerInfo[] {
    return records.map((record) => this.makeChild({ ...record, collection: { layerInfo: this } }))
  }

  /** Updates the children if a file that was read again has other layers. Their check boxes stay as they were. */
  protected updateChildren(layers: Layer[]): void {
    const oldChildren = this.newSubLayers
    if (layers.length === oldChildren.length && layers.every((layer, index) => layer === this.layers[index]))
      return
    for (const child of oldChildren) child.destroyLayerInfo()
    this.newSubLayers = this.obtainNewSubLayers()
    for (const child of this.newSubLayers) {
      child._visible = oldChildren.find(({ id }) => id === child.id)?._visible ?? true
      child.setLayerVisiblefromTopLayer()
    }
  }

  protected get layers(): Layer[] {
    return this.newSubLayers.map((child) => child.layerObject as Layer)
  }

  _resetLayerObjectVisiblityBeforeInit(): void {
    if (!this._layerOption) return
    for (const child of this.newSubLayers) {
      if (!child._layerOption) continue
      ;(child.layerObject as Layer).setVisibility(child._layerOption.visible)
      child.initVisible()
    }
    this._setTopLayerVisible(this._layerOption.visible)
  }

  initVisible(): void {
    if (this.layers.some((layer) => layer.visible)) this._visible = true
  }

  _setTopLayerVisible(visible: boolean): void {
    this._visible = !!visible
    for (const child of this.newSubLayers) child.setLayerVisiblefromTopLayer()
    this._onVisibilityChanged()
  }

  override setOpacity(opacity: number): void {
    for (const layer of this.layers) layer.setOpacity(opacity)
  }

  override getOpacity(): number | undefined {
    return this.layers[0]?.opacity
  }

  // This info's position among the map's layers is that of its own layers, which always keep their order.

  override isGraphicLayer(): boolean {
    return this.layersFromTop.some((layer) => layer.isGraphicsLayer) || super.isGraphicLayer()
  }

  private get layersFromTop(): Layer[] {
    const inMap = this.layers.filter((layer) => this.indexOf(layer) >= 0)
    return inMap.sort((a, b) => this.indexOf(b) - this.indexOf(a))
  }

  override _obtainLayerIndexesInMap(): { index: number }[] {
    const indexes = this.layersFromTop.map((layer) => ({ index: this.indexOf(layer) }))
    return indexes.length ? indexes : super._obtainLayerIndexesInMap()
  }

  override moveLeftOfIndex(index: number): void {
    const layers = this.layersFromTop
    for (const layer of layers) this.map.reorderLayer(layer, index)
    if (!layers.length) super.moveLeftOfIndex(index)
  }

  override moveRightOfIndex(index: number): void {
    const layers = this.layersFromTop.reverse()
    for (const layer of layers) this.map.reorderLayer(layer, index)
    if (!layers.length) super.moveRightOfIndex(index)
  }

  protected async union(extents: Extent[]): Promise<Extent[] | null> {
    const combined = commonExtent(
      (await Promise.all(extents.map((extent) => this.projectExtent(extent)))).flat(),
    )
    return combined && [combined]
  }
}

/** The text that a layer is listed under. */
export function titleOf(layer: { label?: string; title?: string; name?: string; id?: string }): string {
  return layer.label || layer.title || layer.name || layer.id || ' '
}
