import type Extent from 'corvane/geometry/Extent'
import type KMLLayer from 'corvane/layers/KMLLayer'
import type LayerInfo from './LayerInfo'
import LayerInfoWithLayers, { titleOf } from './LayerInfoWithLayers'

export default class LayerInfoForKML extends LayerInfoWithLayers {
  private get kmlLayers() {
    return (this.layerObject as KMLLayer).getLayers?.() ?? []
  }

  override obtainNewSubLayers(): LayerInfo[] {
    const inMap = this.kmlLayers.filter((layer) => this.map.getLayer(layer.id))
    return this.makeChildren(
      inMap.map((layer) => ({
        layerObject: layer,
        title: titleOf(layer),
        id: layer.id || ' ',
        selfType: 'kml',
      })),
    )
  }

  override initVisible(): void {
    // What the page draws by itself has no layers of its own on the map.
    if (this.newSubLayers.length) super.initVisible()
    else this._visible = !!this.layer?.visible
  }

  override _setTopLayerVisible(visible: boolean): void {
    this.layer?.setVisibility(visible)
    super._setTopLayerVisible(visible)
  }

  override _resetLayerObjectVisiblityBeforeInit(): void {
    super._resetLayerObjectVisiblityBeforeInit()
    if (this._layerOption) this.layer?.setVisibility(this._layerOption.visible)
  }

  override async getExtent(): Promise<Extent[] | null | undefined> {
    const extents = this.kmlLayers.map((layer) => layer.initialExtent).filter((extent) => !!extent)
    return extents.length ? this.union(extents) : super.getExtent()
  }
}
