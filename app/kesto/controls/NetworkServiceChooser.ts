import type { ChosenItem } from './_BasicServiceBrowser'
import SourcePicker from './_SourcePicker'
import RouteLayersByAddress from './routeLayers/RouteLayersByAddress'
import RouteLayersOfPortal from './routeLayers/RouteLayersOfPortal'

/** Lets the user select a route layer. The caller has to close it on "ok" and "cancel". */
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

  /** The URL of the selected layer, or undefined if none is selected. */
  get selectRouteURL(): string | undefined {
    return this.getSelectedItems()[0]?.url
  }
}
