/** What the page is to do that comes in the place of this one, besides showing the same map in the same way. */
interface Next {
  /** The tools that are to be open. */
  toolIds?: string[]
  /** Somebody has just signed in whom the portal may not know again by itself. */
  asksWho?: boolean
}

/** Why this page was loaded; null where nothing but its address says what it shows. */
export const reopened: Next | null = history.state?.next ?? null
if (reopened) history.replaceState(null, '')

/** Loads the page anew, where one is. */
export default function reopenPage(next: Next = {}, load = () => location.reload()): void {
  history.replaceState({ next }, '')
  load()
}

export function isReopening(): boolean {
  return !!history.state?.next
}
