import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { listenToKeys, makeTab, markTab } from '../controls/tabs/tabNodes'
import type Twin from './twins'

/** Tabs and their panels, one of which is visible. The mouse wheel scrolls both sideways if they are too long. */
export default class TabStrip extends Control<{ select: { index: number } }> {
  selected = 0

  constructor(
    private panels: HTMLElement,
    private twin: Twin,
    node: HTMLElement,
  ) {
    super({ baseClass: 'tabs' }, node)
    this.domNode.id = `${twin.ids}${twin.classes}_tabs`
    this.own(listenToKeys(this.domNode))
    this.listen(panels, 'wheel', (event) => scroll(this.all[this.selected]!, event), { passive: false })
    this.listen(this.domNode, 'wheel', (event) => scroll(this.domNode, event), { passive: false })
  }

  add(title: string, panel: HTMLElement): void {
    const { ids, classes } = this.twin
    const index = this.domNode.childElementCount
    const tab = make('button', `${classes}Tab`, { type: 'button' })
    makeTab(tab, tab, title, panel)
    tab.id = `${ids}tab${index}`
    panel.setAttribute('aria-labelledby', tab.id)
    tab.addEventListener('click', () => this.select(index))
    this.domNode.append(tab)
    panel.hidden = index !== this.selected
    if (index) panel.id = `${ids}tabPanel${index}`
    this.panels.append(panel)
  }

  select(index: number): void {
    this.selected = index
    for (const [place, tab] of [...this.domNode.children].entries())
      markTab(tab as HTMLElement, place === index)
    for (const [place, panel] of this.all.entries()) panel.hidden = place !== index
    this.emit('select', { index })
  }

  private get all(): HTMLElement[] {
    return [...this.panels.querySelectorAll<HTMLElement>(':scope > [role="tabpanel"]')]
  }
}

/** Scrolls sideways, because mouse wheels only turn up and down. */
function scroll(node: HTMLElement, event: WheelEvent): void {
  if (event.deltaX || event.ctrlKey || node.scrollWidth <= node.clientWidth) return
  event.preventDefault()
  node.scrollLeft += isRTL ? -event.deltaY : event.deltaY
}
