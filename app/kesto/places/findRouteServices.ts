import { getRouteServiceUrl } from 'corvane/controls/directions/options'
import findRouteLayer from '../findRouteLayer'
import loadPortalServices, { type PortalServices } from '../loadPortalServices'

export interface RouteServices {
  /** The URL of a route layer. */
  routeService?: string
  /** The URL of the service that returns the travel modes, or of its task. */
  travelModeService?: string
}

/** The services for directions: the configured ones, or else the portal's, or else the page's own. */
export default async function findRouteServices(
  { routeService, travelModeService }: RouteServices,
  portalUrl?: string,
): Promise<RouteServices> {
  if (routeService) return { routeService, travelModeService }
  const { route, travelModes } = await loadPortalServices(portalUrl).catch((error): PortalServices => {
    console.error(error)
    return {}
  })
  return {
    routeService: route ? await findRouteLayer(route) : getRouteServiceUrl(),
    // The portal's travel modes belong to its own route service.
    travelModeService: travelModeService || travelModes,
  }
}
