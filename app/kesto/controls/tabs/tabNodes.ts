import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'
import { stripHTML } from 'toolkit/html'
import showMarkup from 'toolkit/showMarkup'
import { getRandomString } from '../../utils/texts'
import { nodeOf, type View } from '../ViewStack'

/** Turns an element into the tab of a view, also for screen readers. */
export function makeTab(node: HTMLElement, textNode: HTMLElement, title: string, view?: View | null): void {
  showMarkup(textNode, title)
  // Otherwise, right-to-left pages cut off the beginning of a long title in Latin letters.
  if (isRTL) textNode.dir = 'auto'
  node.title = stripHTML(title)
  node.id = `tab_${getRandomString()}`
  node.setAttribute('role', 'tab')
  setTabSelected(node, false)
  if (!view) return
  const panel = nodeOf(view)
  view.label = title
  panel.id ||= `view_${getRandomString()}`
  node.setAttribute('aria-controls', panel.id)
  panel.setAttribute('role', 'tabpanel')
  panel.setAttribute('aria-labelledby', node.id)
}

/** The Tab key stops only at the selected tab. */
export function setTabSelected(node: HTMLElement, isSelected: boolean): void {
  node.ariaSelected = String(isSelected)
  node.tabIndex = isSelected ? 0 : -1
}

/** Arrow keys select the previous or next tab, and Home and End the first or last one. */
export function listenToKeys(list: HTMLElement): Handle {
  list.setAttribute('role', 'tablist')
  return listen(list, 'keydown', (event) => {
    const tabs = [...list.querySelectorAll<HTMLElement>('[role="tab"]')]
    const index = tabs.indexOf(event.target as HTMLElement)
    if (index < 0) return
    const forward = isRTL ? -1 : 1
    const next = { ArrowRight: index + forward, ArrowLeft: index - forward, Home: 0, End: -1 }[event.key]
    if (next === undefined) return
    event.preventDefault()
    const tab = tabs.at(next % tabs.length)!
    tab.focus()
    tab.click()
  })
}
