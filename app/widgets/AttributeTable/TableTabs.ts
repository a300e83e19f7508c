import { listenToKeys, makeTab, setTabSelected } from 'kesto/controls/tabs/tabNodes'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'

interface Tab {
  id: string
  wrapper: HTMLElement
  node: HTMLElement
  panel: HTMLElement
}

interface Events {
  /** The user or code has selected a tab, which may be the current one. */
  select: [id: string]
  close: [id: string]
}

const template = `
<div class="table-tabs">
  <div class="bar" data-attach-point="bar"></div>
  <div class="panels" data-attach-point="panels"></div>
</div>`

/** Tabs that can be added and removed. The user can close some of them, with a button or the Delete key. */
export default class TableTabs extends Control<Events> {
  selected: string | null = null
  #tabs: Tab[] = []
  #bar = this.attached('bar')
  #panels = this.attached('panels')

  /** `emptyText` is shown while there are no tabs. */
  constructor(emptyText: string) {
    super({ template })
    this.#panels.append(make('p', 'notice', { textContent: emptyText }))
    this.own(listenToKeys(this.#bar))
  }

  get ids(): string[] {
    return this.#tabs.map(({ id }) => id)
  }

  /** Adds a tab, and returns the element for its content. */
  add(id: string, title: string, closable: boolean): HTMLElement {
    const [wrapper, node, panel] = [make('div', 'tab-wrapper'), make('div', 'tab'), make('div', 'panel')]
    wrapper.role = 'presentation'
    panel.hidden = true
    const text = make('span', 'text')
    makeTab(node, text, escapeHTML(title), panel)
    node.append(text)
    wrapper.append(node)
    this.listen(node, 'click', () => this.select(id))
    if (closable) {
      const closeButton = make('button', 'close kesto-icon kesto-icon-close', {
        type: 'button',
        tabIndex: -1,
      })
      // Keyboard users press Delete instead.
      closeButton.ariaHidden = 'true'
      closeButton.title = kestoNls.panel.close
      closeButton.addEventListener('click', () => this.emit('close', id))
      node.setAttribute('aria-keyshortcuts', 'Delete')
      node.addEventListener('keydown', ({ key }) => key === 'Delete' && this.emit('close', id))
      wrapper.append(closeButton)
    }
    this.#tabs.push({ id, wrapper, node, panel })
    this.#bar.append(wrapper)
    this.#panels.append(panel)
    return panel
  }

  select(id: string): void {
    const selectedTab = this.#tabs.find((tab) => tab.id === id)
    if (!selectedTab) return
    this.selected = id
    for (const tab of this.#tabs) {
      setTabSelected(tab.node, tab === selectedTab)
      tab.panel.hidden = tab !== selectedTab
    }
    selectedTab.wrapper.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    this.emit('select', id)
  }

  /** Moves the focus to the selected tab. */
  focus(): void {
    this.#tabs.find(({ id }) => id === this.selected)?.node.focus()
  }

  remove(id: string): void {
    const tab = this.#tabs.find((entry) => entry.id === id)
    if (!tab) return
    const hadFocus = tab.wrapper.contains(document.activeElement)
    tab.wrapper.remove()
    tab.panel.remove()
    this.#tabs = this.#tabs.filter((entry) => entry !== tab)
    if (this.selected === id) this.selected = null
    if (hadFocus) (this.#tabs.at(-1)?.node ?? this.#bar).focus()
  }
}
