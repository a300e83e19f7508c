import { listenToKeys, makeTab, markTab } from 'kesto/controls/tabs/tabNodes'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'

interface Tab {
  id: string
  place: HTMLElement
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

  /** `whyEmpty` is shown while there are no tabs. */
  constructor(whyEmpty: string) {
    super({ template })
    this.#panels.append(make('p', 'notice', { textContent: whyEmpty }))
    this.own(listenToKeys(this.#bar))
  }

  get ids(): string[] {
    return this.#tabs.map(({ id }) => id)
  }

  /** Adds a tab, and returns the element for its content. */
  add(id: string, title: string, closable: boolean): HTMLElement {
    const [place, node, panel] = [make('div', 'place'), make('div', 'tab'), make('div', 'panel')]
    place.role = 'presentation'
    panel.hidden = true
    const text = make('span', 'text')
    makeTab(node, text, escapeHTML(title), panel)
    node.append(text)
    place.append(node)
    this.listen(node, 'click', () => this.select(id))
    if (closable) {
      const cross = make('button', 'close kesto-icon kesto-icon-close', { type: 'button', tabIndex: -1 })
      // Keyboard users press Delete instead.
      cross.ariaHidden = 'true'
      cross.title = kestoNls.panel.close
      cross.addEventListener('click', () => this.emit('close', id))
      node.setAttribute('aria-keyshortcuts', 'Delete')
      node.addEventListener('keydown', ({ key }) => key === 'Delete' && this.emit('close', id))
      place.append(cross)
    }
    this.#tabs.push({ id, place, node, panel })
    this.#bar.append(place)
    this.#panels.append(panel)
    return panel
  }

  select(id: string): void {
    const chosen = this.#tabs.find((tab) => tab.id === id)
    if (!chosen) return
    this.selected = id
    for (const tab of this.#tabs) {
      markTab(tab.node, tab === chosen)
      tab.panel.hidden = tab !== chosen
    }
    chosen.place.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    this.emit('select', id)
  }

  /** Moves the focus to the selected tab. */
  focus(): void {
    this.#tabs.find(({ id }) => id === this.selected)?.node.focus()
  }

  remove(id: string): void {
    const tab = this.#tabs.find((entry) => entry.id === id)
    if (!tab) return
    const hadFocus = tab.place.contains(document.activeElement)
    tab.place.remove()
    tab.panel.remove()
    this.#tabs = this.#tabs.filter((entry) => entry !== tab)
    if (this.selected === id) this.selected = null
    if (hadFocus) (this.#tabs.at(-1)?.node ?? this.#bar).focus()
  }
}
