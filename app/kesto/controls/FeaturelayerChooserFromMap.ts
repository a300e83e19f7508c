import LayerChooserFromMap, { type LayerChooserOptions } from './LayerChooserFromMap'
import { createFeaturelayerFilter, type GeometryKind } from './layerChooser/layerFilters'

export interface FeaturelayerChooserOptions extends LayerChooserOptions {
  /** Without any, all three. */
  types?: GeometryKind[]
  /** Also layers that the page holds itself. */
  showLayerFromFeatureSet?: boolean
  showTable?: boolean
}

/** Chooses feature layers of the map, by their geometry. */
export default class FeaturelayerChooserFromMap extends LayerChooserFromMap {
  override declaredClass = 'kesto.controls.FeaturelayerChooserFromMap'

  constructor(options: FeaturelayerChooserOptions = {}, node?: HTMLElement | string | null) {
    super(options, node)
    this.domNode.classList.add('kesto-featurelayer-chooser-from-map')
    const { types, showLayerFromFeatureSet, showTable } = options
    this.filter = createFeaturelayerFilter(types, showLayerFromFeatureSet, showTable)
  }
}
