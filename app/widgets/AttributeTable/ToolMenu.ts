import TooltipDialog from 'kesto/controls/TooltipDialog'
import goByKeys, { alongColumn } from 'kesto/utils/goByKeys'
import Control from 'toolkit/Control'
import make from 'toolkit/make'

const template = `
<button type="button" class="tool" aria-haspopup="menu" aria-expanded="false"></button>`

/** A button with a menu, above everything: a low panel doesn't cut it off. */
export default class ToolMenu extends Control {
  #list = make('div', 'table-menu', { role: 'menu' })
  #dialog: TooltipDialog

  constructor(text: string, icon: string) {
    super({ template })
    this.domNode.title = this.#list.ariaLabel = text
    this.domNode.append(
      make('span', `kesto-icon ${icon}`),
      make('span', 'text', { textContent: text }),
      make('span', 'kesto-icon kesto-icon-down arrow'),
    )
    this.#dialog = this.own(new TooltipDialog({ content: this.#list, label: text }))
    this.#dialog.on('open', () => this.tell(true))
    this.#dialog.on('close', () => this.tell(false))
    this.own(goByKeys(this.#list, '[role="menuitem"]:enabled', alongColumn))
    this.listen(this.domNode, 'click', () => {
      this.#dialog.toggle(this.domNode)
      this.#list.querySelector<HTMLElement>(':enabled')?.focus()
    })
  }

  private tell(isOpen: boolean): void {
    this.domNode.ariaExpanded = String(isOpen)
  }

  add(text: string, icon: string, act: () => void): HTMLButtonElement {
    const item = make('button', 'item', { type: 'button', role: 'menuitem' })
    item.append(make('span', `kesto-icon ${icon}`), make('span', 'text', { textContent: text }))
    item.addEventListener('click', () => {
      this.#dialog.close()
      act()
    })
    this.#list.append(item)
    return item
  }

  rename(item: HTMLElement, text: string): void {
    item.querySelector('.text')!.textContent = text
  }
}
