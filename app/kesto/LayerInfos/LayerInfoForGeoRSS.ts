import type Extent from 'corvane/geometry/Extent'
import type GeoRSSLayer from 'corvane/layers/GeoRSSLayer'
import { graphicsExtent } from '../utils/geometry'
import type LayerInfo from './LayerInfo'
import LayerInfoWithLayers, { titleOf } from './LayerInfoWithLayers'

export default class LayerInfoForGeoRSS extends LayerInfoWithLayers {
  private get feed(): GeoRSSLayer {
    return this.layerObject as GeoRSSLayer
  }

  override obtainNewSubLayers(): LayerInfo[] {
    return this.makeChildren(
      this.feed.getFeatureLayers().map((layer) => ({
        layerObject: layer,
        title: titleOf(layer),
        id: layer.id || ' ',
        selfType: 'geo_rss',
      })),
    )
  }

  override _onMapLayersChanged(): void {
    this.updateChildren(this.feed.getFeatureLayers())
  }

  override async getExtent(): Promise<Extent[] | null> {
    const extent = graphicsExtent(this.feed.items)
    return extent && this.projectExtent(extent)
  }
}
