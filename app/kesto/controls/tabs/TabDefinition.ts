import type { View } from '../ViewStack'

export interface TabDefinition {
  /** HTML, which is sanitized. It also identifies the tab. */
  title: string
  /** Without content, selecting the tab only fires an event. */
  content?: View | null
}
