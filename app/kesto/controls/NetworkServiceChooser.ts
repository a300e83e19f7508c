import type { ChosenItem } from './_BasicServiceBrowser'
import SourcePicker from './_SourcePicker'
import RouteLayersByAddress from './routeLayers/RouteLayersByAddress'
import RouteLayersOfPortal from './routeLayers/RouteLayersOfPortal'

/** Chooses a route layer. Whoever shows it closes it, too, when it says "ok" or "cancel". */
export default class NetworkServiceChooser extends SourcePicker<ChosenItem> {
  constructor({ portalUrl }: { portalUrl: string }, node?: HTMLElement | string | null) {
    const { orlunelabel, serviceURLabel, routeURL, chooseItem, chooseLayer, way } =
      kestoNls.networkServiceChooser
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
