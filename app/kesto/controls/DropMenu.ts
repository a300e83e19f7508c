import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import make from 'toolkit/make'
import navigateWithArrows, { verticalArrows } from 'toolkit/navigateWithArrows'
import openPopover from 'toolkit/openPopover'
import showMarkup from 'toolkit/showMarkup'
import type { Position } from '../AppConfig'
import { getPositionStyle } from '../utils/position'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/dropMenu.css'

export interface DropMenuItem {
  /** "separator" draws a line; an item without a key is left out. */
  key?: string
  /** HTML; it is sanitized. */
  label?: string
}

export interface DropMenuOptions extends WidgetOptions {
  items?: DropMenuItem[] | null
  /** The menu is positioned to fit into this element, and clicks in it close the menu. By default, the parent. */
  box?: HTMLElement | null
  /** The button's name for screen readers. */
  label?: string
}

interface Events {
  onOpenMenu: object
  onCloseMenu: object
  onMenuClick: DropMenuItem & { extraData?: Record<string, unknown> }
}

const template = `
<div>
  <button type="button" class="kesto-icon-btn" aria-haspopup="menu" aria-expanded="false" data-attach-point="btnNode"></button>
</div>`

const menuItemSelector = '[role="menuitem"]'

/** A small button that opens a menu. */
export default class DropMenu extends Control<Events> {
  declaredClass = 'kesto.controls.DropMenu'
  state: 'closed' | 'opened' = 'closed'
  items: DropMenuItem[]
  box: HTMLElement | null
  btnNode = this.attached('btnNode')
  dropMenuNode?: HTMLElement
  #popoverHandle?: Handle

  constructor(options: DropMenuOptions = {}, node?: HTMLElement | string | null) {
    super({ template, baseClass: 'kesto-dropmenu' }, node)
    applyWidgetOptions(this, options)
    this.items = options.items ?? []
    this.btnNode.ariaLabel = options.label ?? kestoNls.dropMenu.menu
    this.box = options.box ?? this.domNode.parentElement
    if (this.box) this.listenToBox(this.box)
    this.listen(this.btnNode, 'click', (event) => this._onBtnClick(event))
    this.listen(this.domNode, 'keydown', (event) => this.handleKey(event))
    this.own(navigateWithArrows(this.domNode, menuItemSelector, verticalArrows))
    this.own({ remove: () => this.#popoverHandle?.remove() })
  }

  /** If the button had no parent when it was created, use the one it has now as the box. */
  override startup(): void {
    super.startup()
    if (this.box || !this.domNode.parentElement) return
    this.box = this.domNode.parentElement
    this.listenToBox(this.box)
  }

  openDropMenu(): void {
    this.state = 'opened'
    const menu = (this.dropMenuNode ??= this._createDropMenuNode())
    this.#popoverHandle?.remove()
    const requestClose = (target?: Node) => (target && this.staysOpenFor(target)) || this.closeDropMenu()
    this.#popoverHandle = openPopover(menu, requestClose, this.btnNode)
    Object.assign(menu.style, getPositionStyle(toWindowPosition(this._getDropMenuPosition(), this.domNode)))
    this.btnNode.ariaExpanded = 'true'
    this.emit('onOpenMenu', {})
  }

  closeDropMenu(): void {
    this.state = 'closed'
    this.#popoverHandle?.remove()
    this.btnNode.ariaExpanded = 'false'
    this.emit('onCloseMenu', {})
  }

  selectItem(item: DropMenuItem, _event?: Event): void {
    this.closeDropMenu()
    this.emit('onMenuClick', item)
  }

  _onBtnClick(event?: Event): void {
    event?.stopPropagation()
    this.dropMenuNode ??= this._createDropMenuNode()
    if (this.state === 'opened') this.closeDropMenu()
    else this.openDropMenu()
  }

  _createDropMenuNode(): HTMLElement {
    const menu = make('div', 'drop-menu', {
      role: 'menu',
      popover: 'manual',
      ariaLabel: this.btnNode.ariaLabel,
    })
    menu.append(...this.items.filter(({ key }) => key).map((item) => this.makeItem(item)))
    this.domNode.append(menu)
    return menu
  }

  /**
   * Relative to the control: below its button, or on the side where the box has more room. `left` is the leading side.
   */
  _getDropMenuPosition(): Position {
    const { offsetWidth: width, offsetHeight: height } = this.dropMenuNode!
    const [controlEdges, buttonEdges] = [getEdges(this.domNode), getEdges(this.btnNode)]
    const boxEdges = this.box ? getEdges(this.box) : getWindowEdges()

    const [above, below] = [controlEdges.top - boxEdges.top, boxEdges.bottom - buttonEdges.bottom]
    const isAbove = height > below && above >= below
    const top = isAbove ? -height : buttonEdges.bottom - controlEdges.top

    const [before, after] = [controlEdges.start - boxEdges.start, boxEdges.end - buttonEdges.end]
    if (controlEdges.start + width > boxEdges.end && before >= after)
      return { top, right: controlEdges.end - boxEdges.end }
    return { top, left: 0 }
  }

  /** Whether the menu stays open when the user presses something elsewhere on the page. */
  protected staysOpenFor(target: Node): boolean {
    return this.staysFor?.(target) ?? false
  }

  /** The earlier name of `staysOpenFor`, which copies of our widgets may still use. */
  protected staysFor?(target: Node): boolean

  private listenToBox(box: HTMLElement): void {
    this.listen(box, 'click', () => {
      if (this.dropMenuNode) this.closeDropMenu()
    })
  }

  private makeItem(item: DropMenuItem): HTMLElement {
    const isSeparator = item.key === 'separator'
    const className = isSeparator ? 'menu-item-line' : 'menu-item'
    const node = make('div', `menu-item-identification ${className}`, {
      role: isSeparator ? 'separator' : 'menuitem',
    })
    node.setAttribute('itemId', item.key!)
    if (isSeparator) return node
    node.tabIndex = -1
    showMarkup(node, item.label)
    this.listen(node, 'click', (event) => this.selectItem(item, event))
    return node
  }

  private handleKey(event: KeyboardEvent): void {
    const { key } = event
    const target = event.target as HTMLElement
    if (key === 'Tab' && this.state === 'opened') this.closeDropMenu()
    else if (target === this.btnNode && verticalArrows()[key]) {
      event.preventDefault()
      if (this.state === 'closed') target.click()
      const nodes = this.dropMenuNode?.querySelectorAll<HTMLElement>(menuItemSelector) ?? []
      const items = [...nodes].filter((node) => node.offsetHeight)
      items.at(key === 'ArrowUp' ? -1 : 0)?.focus()
    } else if ((key === 'Enter' || key === ' ') && target.matches(menuItemSelector)) {
      event.preventDefault()
      target.click()
    }
  }
}

interface Edges {
  top: number
  bottom: number
  start: number
  end: number
}

/** The edges inside an element's border, in reading direction, so that the same arithmetic works from right to left. */
function getEdges(element: Element): Edges {
  const { clientLeft, clientTop, clientWidth, clientHeight } = element
  const box = element.getBoundingClientRect()
  const [left, top] = [box.left + clientLeft, box.top + clientTop]
  const [right, bottom] = [left + clientWidth, top + clientHeight]
  return isRTL ? { top, bottom, start: -right, end: -left } : { top, bottom, start: left, end: right }
}

function getWindowEdges(): Edges {
  const { clientWidth: width, clientHeight: bottom } = document.documentElement
  return isRTL ? { top: 0, bottom, start: -width, end: 0 } : { top: 0, bottom, start: 0, end: width }
}

/** Converts a position relative to the control to one in the window, where a popover is positioned. */
function toWindowPosition(position: Position, control: HTMLElement): Position {
  const [controlEdges, pageEdges] = [getEdges(control), getWindowEdges()]
  const shift = (value: Position['left'], distance: number) =>
    typeof value === 'number' ? value + distance : value
  return {
    ...position,
    left: shift(position.left, controlEdges.start - pageEdges.start),
    top: shift(position.top, controlEdges.top),
    right: shift(position.right, pageEdges.end - controlEdges.end),
    bottom: shift(position.bottom, pageEdges.bottom - controlEdges.bottom),
  }
}
