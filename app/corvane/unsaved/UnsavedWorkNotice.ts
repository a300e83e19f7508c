import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import { substitute } from '../lang'
import type CorvaneMap from '../map'
import addNotice from '../map/addNotice'
import jsapi from '../nls/jsapi'
import { getSignedInUser } from './signedInUsers'

export interface UnsavedItem {
  /** What failed, and why. */
  text: string
  /** The user hadn't finished it, so it is only sent if the user asks. */
  isDraft?: boolean
  /** `isManual` is true if the user has read the text and clicked "Try again", and false if the network is back. */
  tryAgain(isManual: boolean): void
  discard?(): void
}

const texts = jsapi.widgets.editor.saving
const notices = new WeakMap<CorvaneMap, UnsavedWorkNotice>()
/** Who was signed in when the work failed. It is never sent automatically under another name. */
const owners = new WeakMap<UnsavedItem, string>()

/** Lists all unsaved work on a map in one notice, no matter which tool it is from and which one is open now. */
export default class UnsavedWorkNotice {
  #items = new Set<UnsavedItem>()
  #notice = make('div', 'notice waiting', { role: 'alert' })
  #handle: Handle | null = null
  #isOpen = false

  private constructor(private map: CorvaneMap) {
    map.on('unload', () => this.#hide())
  }

  static of(map: CorvaneMap): UnsavedWorkNotice {
    let notice = notices.get(map)
    if (!notice) notices.set(map, (notice = new UnsavedWorkNotice(map)))
    return notice
  }

  add(item: UnsavedItem): Handle {
    this.#handle ??= handles(
      addNotice(this.map, this.#notice),
      listen(window, 'online', () => this.#retryAll(false)),
    )
    this.#items.add(item)
    owners.set(item, getSignedInUser(''))
    this.#update()
    return { remove: () => void this.#remove(item) }
  }

  /** False if the work isn't in the list anymore. */
  #remove(item: UnsavedItem): boolean {
    const wasListed = this.#items.delete(item)
    if (wasListed) this.#update()
    return wasListed
  }

  #retryAll(isManual: boolean): void {
    const items = [...this.#items].filter(
      (item) => isManual || (!item.isDraft && owners.get(item) === getSignedInUser('')),
    )
    for (const item of items) this.#items.delete(item)
    this.#update()
    for (const item of items) item.tryAgain(isManual)
  }

  #update(): void {
    const hadFocus = this.#notice.contains(document.activeElement)
    const items = [...this.#items]
    const retryButton = createButton(texts.NLS_tryAgain, () => this.#retryAll(true))
    if (items.length > 1)
      this.#notice.replaceChildren(this.#createHeading(items), retryButton, this.#createList(items))
    else if (items[0]) {
      const text = make('p', '', { textContent: items[0].text })
      this.#notice.replaceChildren(text, retryButton, this.#createDiscardButton(items[0]))
    } else {
      this.#hide()
      this.#isOpen = false
    }
    // If the focused button is gone, keyboard users need the focus somewhere else.
    if (hadFocus) (items.length ? this.#notice.querySelector('button')! : this.map.surface).focus()
  }

  #hide(): void {
    this.#handle?.remove()
    this.#handle = null
  }

  #createHeading(items: UnsavedItem[]): HTMLElement {
    const toggle = createButton(substitute({ count: items.length }, texts.NLS_waiting), () => {
      this.#isOpen = !this.#isOpen
      this.#update()
    })
    toggle.className = 'more'
    toggle.ariaExpanded = String(this.#isOpen)
    return toggle
  }

  #createList(items: UnsavedItem[]): HTMLElement {
    const list = make('ul', '', { hidden: !this.#isOpen })
    for (const item of items) {
      const row = make('li')
      row.append(make('span', '', { textContent: item.text }), this.#createDiscardButton(item))
      list.append(row)
    }
    return list
  }

  #createDiscardButton(item: UnsavedItem): HTMLElement {
    return createButton(texts.NLS_discard, () => {
      if (this.#remove(item)) item.discard?.()
    })
  }
}

function createButton(textContent: string, action: () => void): HTMLElement {
  const onclick = (event: MouseEvent) => isSecondClick(event) || action()
  return make('button', '', { type: 'button', textContent, onclick })
}
