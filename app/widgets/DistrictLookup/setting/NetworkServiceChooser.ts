import type { ChosenItem } from 'kesto/controls/_BasicServiceBrowser'
import SourcePicker from 'kesto/controls/_SourcePicker'
import type texts from './nls/strings.json'
import RouteLayersByAddress from './RouteLayersByAddress'
import RouteLayersOfPortal from './RouteLayersOfPortal'

interface Options {
  portalUrl: string
  /** Of the settings page. */
  nls: Pick<typeof texts, 'networkServiceChooser'>
}

/** Chooses a route layer. Whoever shows it closes it, too, when it says "ok" or "cancel". */
export default class NetworkServiceChooser extends SourcePicker<ChosenItem> {
  constructor({ portalUrl, nls }: Options, node?: HTMLElement | string | null) {
    const { orlunelabel, serviceURLabel, routeURL, chooseItem, chooseLayer, way } = nls.networkServiceChooser
    const ofPortal = new RouteLayersOfPortal({ portalUrl })
    const byAddress = new RouteLayersByAddress()
    super(
      {
        portal: { label: orlunelabel, tip: chooseItem, nextTip: chooseLayer, chooser: ofPortal },
        url: { label: serviceURLabel, tip: routeURL, chooser: byAddress },
      },
      { label: way },
      node,
    )
  }

  /** The address of the layer that is chosen on show; none while there is none. */
  get selectRouteURL(): string | undefined {
    return this.getSelectedItems()[0]?.url
  }
}
