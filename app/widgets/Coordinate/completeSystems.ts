import type CorvaneMap from 'corvane/map'
import type { IncompleteSystem } from './completeSystem'
import type { OutputSystem } from './OutputSystem'

/** Completes the configured systems. Loads the table of systems only if something is missing, because it is large. */
export default async function completeSystems(
  systems: IncompleteSystem[],
  { spatialReference }: CorvaneMap,
): Promise<OutputSystem[]> {
  if (systems.every(isComplete)) return systems
  const [{ default: srUtils }, { default: completeSystem }] = await Promise.all([
    import('kesto/SpatialReference/srUtils'),
    import('./completeSystem'),
  ])
  await srUtils.loadResource()
  return systems.map((system) =>
    isComplete(system) ? system : completeSystem(system, spatialReference.wkid ?? 0),
  )
}

export function isComplete(system: IncompleteSystem): system is OutputSystem {
  return !!system.options && !!system.outputUnit
}
