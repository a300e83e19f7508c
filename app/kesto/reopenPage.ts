import type { View } from 'corvane/map/options'
import type { BaseLayerEntry } from 'corvane/orlune/webMap/WebMap'
import type { LayerOptions } from './AppStateManager'

/** The state of the page, to be restored when it is reopened. */
export interface PageState {
  view?: View
  layers?: LayerOptions
  baseLayers?: BaseLayerEntry[] | null
  /** The IDs of the open tools. After reopening, no others are open. */
  toolIds?: string[]
}

interface ReopenState extends PageState {
  /**
   * Who uses the reopened page. "nobody": no one is signed in, even if the portal still knows the last user. "known":
   * whoever the portal knows. "asked": someone who has just signed in, and has to do so again if the portal doesn't
   * know them.
   */
  who?: 'nobody' | 'known' | 'asked'
  /** What went wrong when the previous user left. */
  problem?: string
}

const stateProviders: (() => PageState)[] = []

/** The state that this page was reopened with, or null if only its URL determines what it shows. */
export const reopened: ReopenState | null = history.state?.next ?? null
if (reopened) history.replaceState(null, '')

/** Reloads the page, and passes a state to it. */
export default function reopenPage(next: ReopenState): void {
  history.replaceState({ next }, '')
  location.reload()
}

/** Registers a function that provides a part of the state for a reopened page. */
export function provideState(getState: () => PageState): void {
  stateProviders.push(getState)
}

export function collectPageState(): PageState {
  return Object.assign({}, ...stateProviders.map((getState) => getState()))
}
