import { usualRouteService } from 'corvane/controls/directions/options'
import portalServices, { type PortalServices } from '../portalServices'
import routeLayerAt from '../routeLayerAt'

export interface RouteServices {
  /** The address of a route layer. */
  routeService?: string
  /** What knows the travel modes: a service, or its task. */
  travelModeService?: string
}

/** What finds ways: what is configured, else what the portal has, else what this page has. */
export default async function findRouteServices(
  { routeService, travelModeService }: RouteServices,
  portalUrl?: string,
): Promise<RouteServices> {
  if (routeService) return { routeService, travelModeService }
  const { route, travelModes } = await portalServices(portalUrl).catch((error): PortalServices => {
    console.error(error)
    return {}
  })
  return {
    routeService: route ? await routeLayerAt(route) : usualRouteService(),
    // Those of the portal belong to its own route service.
    travelModeService: travelModeService || travelModes,
  }
}
