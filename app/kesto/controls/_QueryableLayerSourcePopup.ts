import LayerSourcePopup, { type LayerSourcePopupOptions } from './_LayerSourcePopup'
import QueryableLayerSource from './QueryableLayerSource'

export type { SourcePopupItem } from './_LayerSourcePopup'

/** A dialog to select a layer, table, or image service that can be queried. */
export default class QueryableLayerSourcePopup extends LayerSourcePopup {
  override declaredClass = 'kesto.controls._QueryableLayerSourcePopup'

  constructor(options: LayerSourcePopupOptions = {}) {
    super((controlArgs) => new QueryableLayerSource(controlArgs), options)
    this.domNode.classList.add('kesto-queryable-layer-source-popup')
  }
}
