import type { WidgetOptions } from '../utils/widgetOptions'
import LayerChooserWithButtons from './_LayerChooserWithButtons'
import FeaturelayerChooserFromMap, { type FeaturelayerChooserOptions } from './FeaturelayerChooserFromMap'

interface Options extends WidgetOptions {
  featureLayerChooserArgs?: FeaturelayerChooserOptions
}

/** Lets the user select feature layers of the map, and confirm or cancel with buttons. */
export default class FeaturelayerChooserWithButtons extends LayerChooserWithButtons {
  declaredClass = 'kesto.controls.FeaturelayerChooserWithButtons'

  constructor({ featureLayerChooserArgs, ...options }: Options = {}, node?: HTMLElement | string | null) {
    super(new FeaturelayerChooserFromMap(featureLayerChooserArgs), options, node)
    this.domNode.classList.add('kesto-featurelayer-chooser-with-buttons')
  }
}
