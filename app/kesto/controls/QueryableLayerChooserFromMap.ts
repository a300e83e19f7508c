import LayerChooserFromMap, { type LayerChooserOptions } from './LayerChooserFromMap'
import { createQueryableLayerFilter } from './layerChooser/layerFilters'

/** Lets the user select layers and tables of the map that can be queried. */
export default class QueryableLayerChooserFromMap extends LayerChooserFromMap {
  override declaredClass = 'kesto.controls.QueryableLayerChooserFromMap'

  constructor(options: LayerChooserOptions = {}, node?: HTMLElement | string | null) {
    super(options, node)
    this.domNode.classList.add('kesto-queryable-layer-chooser-from-map')
    this.filter = createQueryableLayerFilter()
  }
}
