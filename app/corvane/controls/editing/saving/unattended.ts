import type Graphic from '../../../graphic'

/** New features that nobody waits for: they are saved by themselves, once the network is back. */
const unattended = new WeakSet<Graphic>()

export function attend(features: Graphic[], isAwaited: boolean): void {
  for (const feature of features)
    if (isAwaited) unattended.delete(feature)
    else unattended.add(feature)
}

/** Whether its user waits for a new feature, and wants to see it next. */
export function isAwaited(feature?: Graphic): boolean {
  return !feature || !unattended.has(feature)
}
