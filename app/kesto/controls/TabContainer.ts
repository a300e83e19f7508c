import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { setVerticalCenter } from '../utils/dom'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import type { TabDefinition } from './tabs/TabDefinition'
import { listenToKeys, makeTab, setTabSelected } from './tabs/tabNodes'
import ViewStack from './ViewStack'
import './css/tabContainer.css'

export type { TabDefinition } from './tabs/TabDefinition'

export interface TabContainerOptions extends WidgetOptions {
  tabs: TabDefinition[]
  /** The title of the tab to start with; by default, the first one. */
  selected?: string
  /** Makes tabs as wide as their titles, for a container inside another one. */
  isNested?: boolean
}

const template = `
<div>
  <div class="control" data-attach-point="barNode"></div>
  <div class="kesto-container" data-attach-point="stackNode"></div>
</div>`

/** A bar of tabs above their views. */
export default class TabContainer extends Control<{ tabChanged: string }> {
  declaredClass = 'kesto.controls.TabContainer'
  tabs: TabDefinition[]
  selected?: string
  isNested: boolean
  viewStack = this.own(new ViewStack({}, this.attached('stackNode')))
  controlNodes: (HTMLElement & { label?: string })[] = []

  constructor(options: TabContainerOptions, node?: HTMLElement | string | null) {
    super({ template, baseClass: 'kesto-tab' }, node)
    applyWidgetOptions(this, options)
    this.tabs = options.tabs ?? []
    this.selected = options.selected
    this.isNested = options.isNested ?? false
    this.domNode.classList.toggle('nested', this.isNested)
    const bar = this.attached('barNode')
    this.own(listenToKeys(bar))
    for (const { title, content } of this.tabs) {
      const tab: HTMLElement & { label?: string } = make('div', 'tab kesto-vcenter-text')
      tab.style.width = this.isNested ? 'auto' : `${100 / this.tabs.length}%`
      tab.label = title
      makeTab(tab, tab, title, content)
      this.listen(tab, 'click', () => this.onSelect(title))
      if (content) this.viewStack.addView(content)
      this.controlNodes.push(tab)
      bar.append(tab)
    }
  }

  override startup(): void {
    if (this.started) return
    super.startup()
    const title = this.selected || this.tabs[0]?.title
    if (title !== undefined) this.selectTab(title)
    for (const tab of this.controlNodes) setVerticalCenter(tab)
  }

  override resize(): void {
    this.viewStack.resize()
  }

  selectTab(title: string): void {
    for (const tab of this.controlNodes) {
      tab.classList.toggle('kesto-state-selected', tab.label === title)
      setTabSelected(tab, tab.label === title)
    }
    this.viewStack.switchView(title)
    this.emit('tabChanged', title)
  }

  /** Called when the user clicks a tab. */
  onSelect(title: string): void {
    this.selectTab(title)
  }
}
