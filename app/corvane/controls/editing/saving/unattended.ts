import type Graphic from '../../../graphic'

/** New features that the user isn't waiting for, such as those that are saved later, when the network is back. */
const unattended = new WeakSet<Graphic>()

export function setAwaitedByUser(features: Graphic[], isAwaited: boolean): void {
  for (const feature of features)
    if (isAwaited) unattended.delete(feature)
    else unattended.add(feature)
}

/** Whether the user is waiting for a new feature, and wants to see it next. */
export function isAwaitedByUser(feature?: Graphic): boolean {
  return !feature || !unattended.has(feature)
}
