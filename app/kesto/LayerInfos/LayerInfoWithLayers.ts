import type Extent from 'corvane/geometry/Extent'
import type Layer from 'corvane/layers/layer'
import LayerInfo from './LayerInfo'
import LayerInfoFactory from './LayerInfoFactory'
import type { OperLayer } from './records'

/** What collections, KML and GeoRSS layers share: layers of their own, which follow them. */
export default abstract class LayerInfoWithLayers extends LayerInfo {
  /** Makes and initialises the children. */
  protected makeChildren(records: OperLayer[]): LayerInfo[] {
    return records.map((record) => {
      const child = LayerInfoFactory.getInstance().create({
        ...record,
        parentLayerInfo: this,
        collection: { layerInfo: this },
      })
      child.init()
      return child
    })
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

  protected async union(extents: Extent[]): Promise<Extent[] | null> {
    const converted = (await Promise.all(extents.map((extent) => this.toMapReference(extent)))).flat()
    const [first, ...more] = converted
    return first ? [more.reduce((all, extent) => all.union(extent), first)] : null
  }
}

/** The text that a layer is listed under. */
export function titleOf(layer: { label?: string; title?: string; name?: string; id?: string }): string {
  return layer.label || layer.title || layer.name || layer.id || ' '
}
