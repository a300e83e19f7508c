import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { listenToKeys, makeTab, setTabSelected } from '../controls/tabs/tabNodes'
import type WidgetVariant from './WidgetVariant'

/** Tabs and their panels, one of which is visible. The mouse wheel scrolls both sideways if they are too long. */
export default class TabStrip extends Control<{ select: { index: number } }> {
  selected = 0

  constructor(
    private panelContainer: HTMLElement,
    private variant: WidgetVariant,
    node: HTMLElement,
  ) {
    super({ baseClass: 'tabs' }, node)
    this.domNode.id = `${variant.idPrefix}${variant.classPrefix}_tabs`
    this.own(listenToKeys(this.domNode))
    this.listen(panelContainer, 'wheel', (event) => scroll(this.allPanels[this.selected]!, event), {
      passive: false,
    })
    this.listen(this.domNode, 'wheel', (event) => scroll(this.domNode, event), { passive: false })
  }

  add(title: string, panel: HTMLElement): void {
    const { idPrefix, classPrefix } = this.variant
    const index = this.domNode.childElementCount
    const tab = make('button', `${classPrefix}Tab`, { type: 'button' })
    makeTab(tab, tab, title, panel)
    tab.id = `${idPrefix}tab${index}`
    panel.setAttribute('aria-labelledby', tab.id)
    tab.addEventListener('click', () => this.select(index))
    this.domNode.append(tab)
    panel.hidden = index !== this.selected
    if (index) panel.id = `${idPrefix}tabPanel${index}`
    this.panelContainer.append(panel)
  }

  select(index: number): void {
    this.selected = index
    for (const [tabIndex, tab] of [...this.domNode.children].entries())
      setTabSelected(tab as HTMLElement, tabIndex === index)
    for (const [panelIndex, panel] of this.allPanels.entries()) panel.hidden = panelIndex !== index
    this.emit('select', { index })
  }

  private get allPanels(): HTMLElement[] {
    return [...this.panelContainer.querySelectorAll<HTMLElement>(':scope > [role="tabpanel"]')]
  }
}

/** Scrolls sideways, because mouse wheels only turn up and down. */
function scroll(node: HTMLElement, event: WheelEvent): void {
  if (event.deltaX || event.ctrlKey || node.scrollWidth <= node.clientWidth) return
  event.preventDefault()
  node.scrollLeft += isRTL ? -event.deltaY : event.deltaY
}
