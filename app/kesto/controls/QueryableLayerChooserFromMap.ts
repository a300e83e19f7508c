import LayerChooserFromMap, { type LayerChooserOptions } from './LayerChooserFromMap'
import { createQueryableLayerFilter } from './layerChooser/layerFilters'

/** Chooses layers and tables of the map whose services answer queries. */
export default class QueryableLayerChooserFromMap extends LayerChooserFromMap {
  override declaredClass = 'kesto.controls.QueryableLayerChooserFromMap'

  constructor(options: LayerChooserOptions = {}, node?: HTMLElement | string | null) {
    super(options, node)
    this.domNode.classList.add('kesto-queryable-layer-chooser-from-map')
    this.filter = createQueryableLayerFilter()
  }
}
