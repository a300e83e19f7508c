import { usualRouteService } from 'corvane/controls/directions/options'
import readDescription from 'corvane/readDescription'

const usualLayer = 'Route_World'

/** Returns the URL of the route layer. Portals may specify only its service. */
export default async function routeLayerAt(url: string): Promise<string> {
  if (url.endsWith(usualLayer)) return url
  try {
    const { routeLayers = [] } = await readDescription<{ routeLayers?: string[] }>(url, { timeout: 5000 })
    const layer = routeLayers.includes(usualLayer) ? usualLayer : routeLayers[0]
    if (layer) return `${url.replace(/\/$/, '')}/${layer}`
  } catch (error) {
    console.error(error)
  }
  return usualRouteService()
}
