import FeaturelayerServiceChooserContent from './_FeaturelayerServiceChooserContent'
import LayerSource, { type LayerSourceOptions } from './_LayerSource'
import FeaturelayerChooserFromPortal from './FeaturelayerChooserFromPortal'
import FeaturelayerChooserWithButtons from './FeaturelayerChooserWithButtons'

/** Chooses feature layers from the map, from a portal's item or by a service's address. */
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
