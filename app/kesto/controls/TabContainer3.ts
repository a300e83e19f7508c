import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import make from 'toolkit/make'
import makeSiblingsInert from 'toolkit/makeSiblingsInert'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import type { TabDefinition } from './tabs/TabDefinition'
import { listenToKeys, makeTab, setTabSelected } from './tabs/tabNodes'
import ViewStack, { nodeOf } from './ViewStack'
import './css/tabContainer.css'

export type { TabDefinition } from './tabs/TabDefinition'

export interface TabContainer3Options extends WidgetOptions {
  tabs: TabDefinition[] | null
  /** The title of the tab to start with. If empty, it is the first one. */
  selected?: string
  /** Whether all tabs have the same width. Otherwise, each is as wide as its title. */
  average?: boolean
}

const template = `
<div>
  <div class="control" data-attach-point="controlNode">
    <table class="control-table" role="presentation" data-attach-point="controlTable">
      <tbody role="presentation"><tr data-attach-point="tabTr"></tr></tbody>
    </table>
  </div>
  <div class="kesto-container" data-attach-point="containerNode"></div>
  <div class="shelter" hidden data-attach-point="shelter"></div>
</div>`

type Tab = HTMLTableCellElement & { label?: string }

/** Tabs above their views. Tabs can be added and removed. */
export default class TabContainer3 extends Control<{ tabChanged: string }> {
  declaredClass = 'kesto.controls.TabContainer3'
  tabs: TabDefinition[]
  average: boolean
  viewStack = this.own(new ViewStack({}, this.attached('containerNode')))
  currentIndex = -1
  #row = this.attached<HTMLTableRowElement>('tabTr')
  #filler = makeCell()
  #inertHandle?: Handle

  constructor(options: TabContainer3Options, node?: HTMLElement | string | null) {
    super({ template, baseClass: 'kesto-tab3' }, node)
    applyWidgetOptions(this, options)
    this.tabs = [...(options.tabs ?? [])]
    this.average = options.average ?? false
    this.own(listenToKeys(this.#row))
    this.attached('controlTable').style.tableLayout = this.average ? 'fixed' : 'auto'
    this.#filler.classList.add('filler')
    this.#filler.setAttribute('role', 'presentation')
    if (!this.average) this.#row.append(this.#filler)
    for (const tab of this.tabs) this.addCell(tab)
    const title = options.selected || this.tabs[0]?.title
    if (title !== undefined) this.selectTab(title)
  }

  override resize(): void {
    this.viewStack.resize()
  }

  selectTab(title: string): void {
    for (const [index, cell] of this.getCells().entries()) {
      const isSelected = cell.label === title
      cell.classList.toggle('kesto-state-active', isSelected)
      setTabSelected(cell, isSelected)
      if (isSelected) this.currentIndex = index
    }
    this.viewStack.switchView(title)
    this.emit('tabChanged', title)
  }

  addTab(tab: TabDefinition): void {
    if (this.tabs.some(({ title }) => title === tab.title)) {
      console.error(`tab title conflict: ${tab.title}`)
      return
    }
    this.tabs.push(tab)
    this.addCell(tab)
    // The content is hidden until the tab is selected.
    if (tab.content) nodeOf(tab.content).style.display = 'none'
  }

  /** Removes a tab, so that its title is available again. Doesn't select another tab instead. */
  removeTab(title: string): void {
    const index = this.tabs.findIndex((tab) => tab.title === title)
    if (index < 0) return
    this.tabs.splice(index, 1)
    this.getCells()
      .find((cell) => cell.label === title)
      ?.remove()
    const view = this.viewStack.getViewByLabel(title)
    if (view) this.viewStack.removeView(view)
  }

  showShelter(): void {
    this.attached('shelter').hidden = false
    this.#inertHandle ??= makeSiblingsInert(this.attached('shelter'))
  }

  hideShelter(): void {
    this.attached('shelter').hidden = true
    this.#inertHandle?.remove()
    this.#inertHandle = undefined
  }

  getSelectedIndex(): number {
    return this.currentIndex
  }

  getSelectedTitle(): string {
    return this.viewStack.getSelectedLabel()
  }

  private getCells(): Tab[] {
    return ([...this.#row.cells] as Tab[]).filter((cell) => cell !== this.#filler)
  }

  private addCell({ title, content }: TabDefinition): void {
    const cell: Tab = makeCell()
    cell.label = title ?? ''
    makeTab(cell, cell.firstElementChild as HTMLElement, cell.label, content)
    this.listen(cell, 'click', () => this.selectTab(title))
    if (content) this.viewStack.addView(content)
    if (this.average) this.#row.append(cell)
    else this.#filler.before(cell)
  }
}

function makeCell(): Tab {
  const cell = make('td', 'tab-item-td')
  cell.append(make('div', 'tab-item-div'))
  return cell
}
