import Control from 'toolkit/Control'
import Menu from 'toolkit/Menu'
import make from 'toolkit/make'

const template = `
<button type="button" class="tool" aria-haspopup="menu" aria-expanded="false"></button>`

/** A button with a menu that opens above everything else, so that a low panel doesn't cut it off. */
export default class ToolMenu extends Control {
  #menu: Menu

  constructor(text: string, icon: string) {
    super({ template })
    this.domNode.title = text
    this.domNode.append(
      make('span', `kesto-icon ${icon}`),
      make('span', 'text', { textContent: text }),
      make('span', 'kesto-icon kesto-icon-down arrow'),
    )
    this.#menu = this.own(new Menu(text, { baseClass: 'table-menu' }))
    this.listen(this.domNode, 'click', () => this.#menu.toggle(this.domNode))
  }

  add(text: string, icon: string, onClick: () => void): HTMLButtonElement {
    const item = make('button', 'item', { type: 'button', role: 'menuitem' })
    item.append(make('span', `kesto-icon ${icon}`), make('span', 'text', { textContent: text }))
    item.addEventListener('click', onClick)
    this.#menu.domNode.append(item)
    return item
  }

  rename(item: HTMLElement, text: string): void {
    item.querySelector('.text')!.textContent = text
  }
}
