import LayerChooserWithButtons from './_LayerChooserWithButtons'
import LayerSource, { type LayerSourceOptions } from './_LayerSource'
import QueryableServiceChooserContent from './_QueryableServiceChooserContent'
import QueryableLayerChooserFromMap from './QueryableLayerChooserFromMap'
import QueryableServiceChooserFromPortal from './QueryableServiceChooserFromPortal'

/** Lets the user select what can be queried, from the map, from a portal item, or by the URL of a service. */
export default class QueryableLayerSource extends LayerSource {
  declaredClass = 'kesto.controls.QueryableLayerSource'

  constructor(options: LayerSourceOptions = {}, node?: HTMLElement | string | null) {
    const { multiple = false, createMapResponse, portalUrl } = options
    super(
      new LayerChooserWithButtons(new QueryableLayerChooserFromMap({ multiple, createMapResponse })),
      new QueryableServiceChooserFromPortal({ multiple, portalUrl }),
      new QueryableServiceChooserContent({ multiple }),
      options,
      node,
    )
    this.domNode.classList.add('kesto-queryable-layer-source')
  }
}
