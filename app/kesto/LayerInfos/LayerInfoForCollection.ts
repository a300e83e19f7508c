import type Extent from 'corvane/geometry/Extent'
import type GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type Layer from 'corvane/layers/layer'
import type CorvaneMap from 'corvane/map'
import { graphicsExtent } from '../utils/geometry'
import type LayerInfo from './LayerInfo'
import LayerInfoWithLayers, { titleOf } from './LayerInfoWithLayers'
import type { LayerInfoOptions, OperLayer } from './records'

/** Several layers under one title: the web map's notes, or what a widget has drawn. */
export default class LayerInfoForCollection extends LayerInfoWithLayers {
  constructor(operLayer: OperLayer, map: CorvaneMap, options?: LayerInfoOptions) {
    super(operLayer, map, options)
    this.layerObject = {
      declaredClass: 'corvane.layers.FeatureCollection',
      type: 'FeatureCollection',
      empty: true,
    }
  }

  private get entries(): { layer: Layer; id: string; showLegend?: boolean }[] {
    const { layers } = this.originOperLayer.featureCollection!
    return layers.flatMap(({ id = ' ', layerObject, showLegend }) => {
      const layer = this.map.getLayer(layerObject?.id ?? id)
      return layer ? [{ layer, id, showLegend }] : []
    })
  }

  /** The last layer is on top of the others, so it comes first. */
  override obtainNewSubLayers(): LayerInfo[] {
    const records = this.entries.map(({ layer, id, showLegend }) => ({
      layerObject: layer,
      title: titleOf(layer),
      id,
      selfType: 'collection',
      showLegend,
    }))
    return this.makeChildren(records).reverse()
  }

  protected override isChecked(child: LayerInfo): boolean {
    return (
      this.originOperLayer.featureCollection!.layers.find(({ id }) => id === child.id)?.visibility ?? true
    )
  }

  override async getLayerObject() {
    return this.layerObject
  }

  /** Map notes are a feature collection that is stored in the web map itself, without a service. */
  override isMapNotesLayerInfo(): boolean {
    const { url, id } = this.originOperLayer
    return !url && !this._extraOfWebmapLayerInfo && (id ?? '').startsWith('mapNotes')
  }

  override async getExtent(): Promise<Extent[] | null> {
    const graphics = (this.layers as GraphicsLayer[]).flatMap((layer) => layer.graphics ?? [])
    if (!graphics.length) return null
    const extent = graphics.length === 1 ? graphics[0]!.getLayer()?.fullExtent : undefined
    const totalExtent = extent ?? graphicsExtent(graphics)
    return totalExtent && this.projectExtent(totalExtent)
  }

  override _getShowLegendOfWebmap(): boolean {
    return this.originOperLayer.featureCollection?.showLegend ?? true
  }
}
