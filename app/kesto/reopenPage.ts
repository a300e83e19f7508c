import type { View } from 'corvane/map/options'
import type { BaseLayerEntry } from 'corvane/orlune/webMap/WebMap'
import type { LayerOptions } from './AppStateManager'

/** What the page looks like, for the one that comes in its place. */
export interface PageState {
  view?: View
  layers?: LayerOptions
  baseLayers?: BaseLayerEntry[] | null
  /** The tools that are open, and no others. */
  toolIds?: string[]
}

interface Next extends PageState {
  /**
   * Whose page it is after the one before: nobody's, whomever the portal knows from before; that of whoever the portal
   * knows; or that of somebody who has just signed in, and is asked again if the portal doesn't know them.
   */
  who?: 'nobody' | 'known' | 'asked'
  /** What went wrong when the other one left. */
  problem?: string
}

const parts: (() => PageState)[] = []

/** Why this page was loaded; null where nothing but its address says what it shows. */
export const reopened: Next | null = history.state?.next ?? null
if (reopened) history.replaceState(null, '')

/** Loads the page anew, where one is. */
export default function reopenPage(next: Next): void {
  history.replaceState({ next }, '')
  location.reload()
}

/** Adds to what the next page has from this one. */
export function handDown(part: () => PageState): void {
  parts.push(part)
}

export function stateOfPage(): PageState {
  return Object.assign({}, ...parts.map((part) => part()))
}
