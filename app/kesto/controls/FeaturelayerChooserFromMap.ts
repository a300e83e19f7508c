import LayerChooserFromMap, { type LayerChooserOptions } from './LayerChooserFromMap'
import { createFeaturelayerFilter, type GeometryKind } from './layerChooser/layerFilters'

export interface FeaturelayerChooserOptions extends LayerChooserOptions {
  /** All three by default. */
  types?: GeometryKind[]
  /** Whether to offer layers whose features are in the page instead of a service. */
  showLayerFromFeatureSet?: boolean
  showTable?: boolean
}

/** Lets the user select feature layers of the map, filtered by geometry type. */
export default class FeaturelayerChooserFromMap extends LayerChooserFromMap {
  override declaredClass = 'kesto.controls.FeaturelayerChooserFromMap'

  constructor(options: FeaturelayerChooserOptions = {}, node?: HTMLElement | string | null) {
    super(options, node)
    this.domNode.classList.add('kesto-featurelayer-chooser-from-map')
    const { types, showLayerFromFeatureSet, showTable } = options
    this.filter = createFeaturelayerFilter(types, showLayerFromFeatureSet, showTable)
  }
}
