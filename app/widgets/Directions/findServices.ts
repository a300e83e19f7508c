import worldGeocoder from 'corvane/tasks/worldGeocoder'
import loadPortalServices, { type PortalServices } from 'kesto/loadPortalServices'
import type { DirectionsConfig } from './DirectionsConfig'

export interface Services {
  /** If missing, the page's default service is used. */
  route?: string
  geocoder: string
  travelModes?: string
  /** The service that prints the map with the directions. If missing, the page's default service is used. */
  print?: string
}

/** The configured services. Missing ones are taken from the portal, or else from the page's defaults. */
export default async function findServices(config: DirectionsConfig, portalUrl?: string): Promise<Services> {
  const { routeTaskUrl: route, travelModesUrl: travelModes, geocoderOptions } = config
  const geocoder = geocoderOptions?.geocoders?.[0]?.url
  if (route && geocoder) return { route, geocoder, travelModes }
  const fromPortal = await loadPortalServices(portalUrl).catch((error): PortalServices => {
    console.warn('The services for directions could not be loaded from the portal.', error)
    return {}
  })
  return {
    route: route || fromPortal.route,
    geocoder: geocoder || fromPortal.geocoder || worldGeocoder.url,
    // The portal's travel modes only apply to its own route service.
    travelModes: travelModes || (route ? undefined : fromPortal.travelModes),
    print: fromPortal.print,
  }
}
