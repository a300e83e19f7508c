import withTimeout from 'toolkit/withTimeout'
import portalUtils from './portalUtils'

/** The URLs of services. Those that the portal doesn't specify are missing. */
export interface PortalServices {
  route?: string
  geocoder?: string
  travelModes?: string
  traffic?: string
  print?: string
}

/** Milliseconds. */
const timeout = 5000

/** The portal's services for directions. */
export default async function loadPortalServices(portalUrl = ''): Promise<PortalServices> {
  const { helperServices } = await withTimeout(timeout, portalUtils.getPortalSelfInfo(portalUrl))
  const { route, geocode, routingUtilities, traffic, printTask } = helperServices ?? {}
  const [geocoder] = (geocode ?? []) as unknown as { url?: string }[]
  return {
    route: route?.url,
    geocoder: geocoder?.url,
    travelModes: routingUtilities?.url,
    traffic: traffic?.url,
    print: printTask?.url,
  }
}
