import type CorvaneMap from 'corvane/map'
import type { WebMapJSON } from 'corvane/orlune/webMap/WebMap'

/** Whether the author of the web map lets ways be looked for. */
export default function allowsRouting(map?: CorvaneMap): boolean {
  const { applicationProperties } = (map?.itemInfo?.itemData ?? {}) as WebMapJSON
  const { viewing } = (applicationProperties ?? {}) as { viewing?: { routing?: { enabled?: boolean } } }
  return viewing?.routing?.enabled === true
}
