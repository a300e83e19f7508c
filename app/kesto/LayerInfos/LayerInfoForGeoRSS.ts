import type Extent from 'corvane/geometry/Extent'
import type Graphic from 'corvane/graphic'
import type Layer from 'corvane/layers/layer'
import { graphicsExtent } from '../utils/geometry'
import type LayerInfo from './LayerInfo'
import LayerInfoWithLayers, { titleOf } from './LayerInfoWithLayers'

interface GeoRSSLayer extends Layer {
  items?: Graphic[]
  getFeatureLayers(): Layer[]
}

export default class LayerInfoForGeoRSS extends LayerInfoWithLayers {
  override obtainNewSubLayers(): LayerInfo[] {
    const layers = (this.layerObject as GeoRSSLayer).getFeatureLayers?.() ?? []
    return this.makeChildren(
      layers.map((layer) => ({
        layerObject: layer,
        title: titleOf(layer),
        id: layer.id || ' ',
        selfType: 'geo_rss',
      })),
    )
  }

  override isGraphicLayer(): boolean {
    return super.isGraphicLayer() || this.layers.some((layer) => this.map.graphicsLayerIds.includes(layer.id))
  }

  override async getExtent(): Promise<Extent[] | null> {
    const extent = graphicsExtent((this.layerObject as GeoRSSLayer).items ?? [])
    return extent && this.toMapReference(extent)
  }

  override _obtainLayerIndexesInMap(): { index: number }[] {
    return this.layers.map((layer) => ({ index: this.indexOf(layer) })).filter(({ index }) => index >= 0)
  }

  override moveLeftOfIndex(index: number): void {
    for (const layer of [...this.layers].reverse()) this.map.reorderLayer(layer, index)
  }

  override moveRightOfIndex(index: number): void {
    for (const layer of this.layers) this.map.reorderLayer(layer, index)
  }
}
