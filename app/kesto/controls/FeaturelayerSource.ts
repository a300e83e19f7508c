import FeaturelayerServiceChooserContent from './_FeaturelayerServiceChooserContent'
import LayerSource, { type LayerSourceOptions } from './_LayerSource'
import FeaturelayerChooserFromPortal from './FeaturelayerChooserFromPortal'
import FeaturelayerChooserWithButtons from './FeaturelayerChooserWithButtons'

/** Lets the user select feature layers from the map, from a portal item, or by the URL of a service. */
export default class FeaturelayerSource extends LayerSource {
  declaredClass = 'kesto.controls.FeaturelayerSource'

  constructor(options: LayerSourceOptions = {}, node?: HTMLElement | string | null) {
    const { multiple = false, showTable, createMapResponse, portalUrl } = options
    super(
      new FeaturelayerChooserWithButtons({
        featureLayerChooserArgs: { multiple, showTable, createMapResponse },
      }),
      new FeaturelayerChooserFromPortal({ multiple, portalUrl }),
      new FeaturelayerServiceChooserContent({ multiple }),
      options,
      node,
    )
    this.domNode.classList.add('kesto-featurelayer-source')
  }
}
