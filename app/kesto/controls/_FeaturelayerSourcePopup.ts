import LayerSourcePopup, { type LayerSourcePopupOptions } from './_LayerSourcePopup'
import FeaturelayerSource from './FeaturelayerSource'

export type { SourcePopupItem } from './_LayerSourcePopup'

/** A dialog to select a feature layer. */
export default class FeaturelayerSourcePopup extends LayerSourcePopup {
  override declaredClass = 'kesto.controls._FeaturelayerSourcePopup'

  constructor(options: LayerSourcePopupOptions = {}) {
    super((controlArgs) => new FeaturelayerSource(controlArgs), options)
    this.domNode.classList.add('kesto-featurelayer-source-popup')
  }
}
