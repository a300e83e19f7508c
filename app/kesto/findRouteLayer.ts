import { getRouteServiceUrl } from 'corvane/controls/directions/options'
import readDescription from 'corvane/readDescription'

const defaultLayer = 'Route_World'

/** Returns the URL of the route layer. Portals may specify only its service. */
export default async function findRouteLayer(url: string): Promise<string> {
  if (url.endsWith(defaultLayer)) return url
  try {
    const { routeLayers = [] } = await readDescription<{ routeLayers?: string[] }>(url, { timeout: 5000 })
    const layer = routeLayers.includes(defaultLayer) ? defaultLayer : routeLayers[0]
    if (layer) return `${url.replace(/\/$/, '')}/${layer}`
  } catch (error) {
    console.error(error)
  }
  return getRouteServiceUrl()
}
