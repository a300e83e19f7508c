import type { View } from '../ViewStack'

export interface TabDefinition {
  /** Markup, which is sanitised; a tab is chosen by it. */
  title: string
  /** Without it the tab only says that it was chosen. */
  content?: View | null
}
