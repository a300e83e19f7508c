import '../css/touchControls.css'
import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import _TouchBase from './_TouchBase'
import { createItemNode, findItem, getElement, type TouchItem } from './touchItems'

export interface NavigationBarEvents {
  create: { items: TouchItem[] }
  select: { item: TouchItem }
  'un-select': { item: TouchItem }
}

/** A bar of texts, and of icons that the user turns on and off by tapping. */
export default class NavigationBar extends Evented<NavigationBarEvents> {
  readonly declaredClass = 'corvane.controls.NavigationBar'
  onCreate = this.hook<[items: TouchItem[]]>('create', 'items')
  onSelect = this.hook<[item: TouchItem]>('select', 'item')
  onUnSelect = this.hook<[item: TouchItem]>('un-select', 'item')

  readonly container: HTMLElement
  #items: TouchItem[]
  #wrapper = document.createElement('div')
  #touch: _TouchBase
  #listeners: Handle

  constructor({ items }: { items: TouchItem[] }, node: HTMLElement | string) {
    super()
    this.container = getElement(node)
    this.container.classList.add('corvaneMobileNavigationBar')
    this.#items = items
    const strip = document.createElement('div')
    for (const [index, item] of items.entries()) {
      const cell = document.createElement('div')
      cell.className = `corvaneMobileNavigation${item.type === 'div' ? 'InfoPanel' : 'Item'}`
      if (item.position) cell.classList.add(item.position)
      cell.append(createItemNode(item, index))
      strip.append(cell)
    }
    this.#wrapper.append(strip)
    this.container.prepend(this.#wrapper)
    this.#touch = new _TouchBase(this.container)
    this.#listeners = handles(
      this.#touch.on('click', (event) => this.#handleTap(event)),
      listen(this.container, 'keydown', (event) => {
        if (event.key !== 'Enter' && event.key !== ' ') return
        event.preventDefault()
        ;(event.target as HTMLElement).click()
      }),
    )
  }

  startup(): void {
    this.onCreate(this.#items)
  }

  getItems(): TouchItem[] {
    return this.#items
  }

  select(item: TouchItem): void {
    this.#toggle(item, true)
  }

  destroy(): void {
    this.#listeners.remove()
    this.#touch.destroy()
    this.#items = []
    this.container.remove()
  }

  #handleTap({ target }: MouseEvent): void {
    const item = target instanceof HTMLImageElement ? findItem(target)?.item : undefined
    if (!item) return
    for (const other of this.#items) {
      const isInGroup = other !== item && other.type === 'img' && other.toggleGroup === item.toggleGroup
      if (isInGroup && other.toggleState === 'ON') this.#toggle(other, false)
    }
    this.#toggle(item, item.toggleState !== 'ON')
  }

  #toggle(item: TouchItem, isOn: boolean): void {
    item.toggleState = isOn ? 'ON' : 'OFF'
    const source = isOn ? item.srcAlt : item.src
    if (source && item._node instanceof HTMLImageElement) item._node.src = source
    if (isOn) this.onSelect(item)
    else this.onUnSelect(item)
  }
}
