import type { SelectedItem } from './_BasicServiceBrowser'
import SourcePicker from './_SourcePicker'
import RouteLayersByUrl from './routeLayers/RouteLayersByUrl'
import RouteLayersFromPortal from './routeLayers/RouteLayersFromPortal'

/** Lets the user select a route layer. The caller has to close it on "ok" and "cancel". */
export default class NetworkServiceChooser extends SourcePicker<SelectedItem> {
  constructor({ portalUrl }: { portalUrl: string }, node?: HTMLElement | string | null) {
    const { orlunelabel, serviceURLabel, routeURL, chooseItem, chooseLayer, way } =
      kestoNls.networkServiceChooser
    const portalChooser = new RouteLayersFromPortal({ portalUrl })
    const urlChooser = new RouteLayersByUrl()
    super(
      {
        portal: { label: orlunelabel, tip: chooseItem, nextTip: chooseLayer, chooser: portalChooser },
        url: { label: serviceURLabel, tip: routeURL, chooser: urlChooser },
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
