import type CorvaneMap from 'corvane/map'
import type { WebMapJSON } from 'corvane/orlune/webMap/WebMap'

/** Whether the web map's author allows routing. */
export default function allowsRouting(map?: CorvaneMap): boolean {
  const { applicationProperties } = (map?.itemInfo?.itemData ?? {}) as WebMapJSON
  const { viewing } = (applicationProperties ?? {}) as { viewing?: { routing?: { enabled?: boolean } } }
  return viewing?.routing?.enabled === true
}
