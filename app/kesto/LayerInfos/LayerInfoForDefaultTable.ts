import FeatureLayer from 'corvane/layers/FeatureLayer'
import make from 'toolkit/make'
import { whenLoaded } from './LayerInfo'
import LayerInfoForDefault from './LayerInfoForDefault'
import { isPlaceholder, type LayerObject, type Placeholder } from './records'

export default class LayerInfoForDefaultTable extends LayerInfoForDefault {
  override isTable = true
  #placeholder = this.layerObject as Placeholder

  override init(): void {}

  override isVisible(): boolean {
    return false
  }

  override isLeaf(): boolean {
    return true
  }

  override isRootLayer(): boolean {
    return false
  }

  override async getLayerType(): Promise<string> {
    return 'Table'
  }

  override createLegendsNode(): HTMLElement {
    return make('div', 'legends-div')
  }

  /** Loads the table on demand. If that fails, the next call tries again. */
  override async getLayerObject(): Promise<LayerObject | null> {
    const { options } = this.originOperLayer
    if (isPlaceholder(this.layerObject)) {
      const { url, featureCollectionData } = this.layerObject
      if (!url && !featureCollectionData) return null
      const layer = new FeatureLayer((url ?? featureCollectionData) as string, options)
      if (this.id.trim()) layer.id = this.id
      this.layerObject = layer
      if (!url) return layer
    }
    const requested = this.layerObject as FeatureLayer
    const layer = await whenLoaded(requested)
    if (!layer && this.layerObject === requested) this.layerObject = this.#placeholder
    return layer
  }
}
