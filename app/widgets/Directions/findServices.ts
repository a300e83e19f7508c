import worldGeocoder from 'corvane/tasks/worldGeocoder'
import portalServices, { type PortalServices } from 'kesto/portalServices'
import type { DirectionsConfig } from './DirectionsConfig'

export interface Services {
  /** Without it the page's own. */
  route?: string
  geocoder: string
  travelModes?: string
  /** What prints the map of the directions; without it the page's own. */
  print?: string
}

/** What is configured, else what the portal has, else what this page has. */
export default async function findServices(config: DirectionsConfig, portalUrl?: string): Promise<Services> {
  const { routeTaskUrl: route, travelModesUrl: travelModes, geocoderOptions } = config
  const geocoder = geocoderOptions?.geocoders?.[0]?.url
  if (route && geocoder) return { route, geocoder, travelModes }
  const offered = await portalServices(portalUrl).catch((error): PortalServices => {
    console.warn('The portal does not say which services it has for directions.', error)
    return {}
  })
  return {
    route: route || offered.route,
    geocoder: geocoder || offered.geocoder || worldGeocoder.url,
    // Those of the portal belong to its own route service.
    travelModes: travelModes || (route ? undefined : offered.travelModes),
    print: offered.print,
  }
}
