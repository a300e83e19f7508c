import type Extent from 'corvane/geometry/Extent'
import type KMLLayer from 'corvane/layers/KMLLayer'
import type LayerInfo from './LayerInfo'
import LayerInfoWithLayers, { titleOf } from './LayerInfoWithLayers'

export default class LayerInfoForKML extends LayerInfoWithLayers {
  private get kmlLayers() {
    return (this.layerObject as KMLLayer).getLayers()
  }

  private get kmlLayersInMap() {
    return this.kmlLayers.filter((layer) => this.map.getLayer(layer.id))
  }

  override obtainNewSubLayers(): LayerInfo[] {
    return this.makeChildren(
      this.kmlLayersInMap.map((layer) => ({
        layerObject: layer,
        title: titleOf(layer),
        id: layer.id || ' ',
        selfType: 'kml',
      })),
    )
  }

  override _onMapLayersChanged(): void {
    this.updateChildren(this.kmlLayersInMap)
  }

  /** A document may contain only images, which have no layers. If it is hidden, so is everything in it. */
  override initVisible(): void {
    if (!this.layer?.visible) this._visible = false
    else if (this.newSubLayers.length) super.initVisible()
    else this._visible = true
  }

  override _setTopLayerVisible(visible: boolean): void {
    this.layer?.setVisibility(visible)
    super._setTopLayerVisible(visible)
  }

  override async getExtent(): Promise<Extent[] | null | undefined> {
    const extents = this.kmlLayers.map((layer) => layer.initialExtent).filter((extent) => !!extent)
    return extents.length ? this.union(extents) : super.getExtent()
  }
}
