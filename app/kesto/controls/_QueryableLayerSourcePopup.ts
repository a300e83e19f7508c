import LayerSourcePopup, { type LayerSourcePopupOptions } from './_LayerSourcePopup'
import QueryableLayerSource from './QueryableLayerSource'

export type { SourcePopupItem } from './_LayerSourcePopup'

/** A dialog to choose in what can be queried. */
export default class QueryableLayerSourcePopup extends LayerSourcePopup {
  override declaredClass = 'kesto.controls._QueryableLayerSourcePopup'

  constructor(options: LayerSourcePopupOptions = {}) {
    super((controlArgs) => new QueryableLayerSource(controlArgs), options)
    this.domNode.classList.add('kesto-queryable-layer-source-popup')
  }
}
