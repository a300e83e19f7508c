import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import { substitute } from '../lang'
import type CorvaneMap from '../map'
import placeNotice from '../map/placeNotice'
import jsapi from '../nls/jsapi'
import { userAt } from './whoIsHere'

export interface Work {
  /** What failed, and why. */
  text: string
  /** The user hadn't finished it, so it is only sent if the user asks. */
  isDraft?: boolean
  /** `isAsked` is true if the user has read the text and clicked "Try again", and false if the network is back. */
  tryAgain(isAsked: boolean): void
  giveUp?(): void
}

const texts = jsapi.widgets.editor.saving
const lists = new WeakMap<CorvaneMap, WaitingWork>()
/** Who was signed in when the work failed. It is never sent automatically under another name. */
const makers = new WeakMap<Work, string>()

/** Lists all unsaved work on a map in one notice, no matter which tool it is from and which one is open now. */
export default class WaitingWork {
  #works = new Set<Work>()
  #notice = make('div', 'notice waiting', { role: 'alert' })
  #shown: Handle | null = null
  #isOpen = false

  private constructor(private map: CorvaneMap) {
    map.on('unload', () => this.#hide())
  }

  static of(map: CorvaneMap): WaitingWork {
    let list = lists.get(map)
    if (!list) lists.set(map, (list = new WaitingWork(map)))
    return list
  }

  add(work: Work): Handle {
    this.#shown ??= handles(
      placeNotice(this.map, this.#notice),
      listen(window, 'online', () => this.#tryAll(false)),
    )
    this.#works.add(work)
    makers.set(work, userAt(''))
    this.#update()
    return { remove: () => void this.#take(work) }
  }

  /** False if the work isn't in the list anymore. */
  #take(work: Work): boolean {
    const isThere = this.#works.delete(work)
    if (isThere) this.#update()
    return isThere
  }

  #tryAll(isAsked: boolean): void {
    const works = [...this.#works].filter(
      (work) => isAsked || (!work.isDraft && makers.get(work) === userAt('')),
    )
    for (const work of works) this.#works.delete(work)
    this.#update()
    for (const work of works) work.tryAgain(isAsked)
  }

  #update(): void {
    const hadFocus = this.#notice.contains(document.activeElement)
    const works = [...this.#works]
    const again = button(texts.NLS_tryAgain, () => this.#tryAll(true))
    if (works.length > 1) this.#notice.replaceChildren(this.#headOf(works), again, this.#listOf(works))
    else if (works[0]) {
      const text = make('p', '', { textContent: works[0].text })
      this.#notice.replaceChildren(text, again, this.#discardButton(works[0]))
    } else {
      this.#hide()
      this.#isOpen = false
    }
    // If the focused button is gone, keyboard users need the focus somewhere else.
    if (hadFocus) (works.length ? this.#notice.querySelector('button')! : this.map.surface).focus()
  }

  #hide(): void {
    this.#shown?.remove()
    this.#shown = null
  }

  #headOf(works: Work[]): HTMLElement {
    const more = button(substitute({ count: works.length }, texts.NLS_waiting), () => {
      this.#isOpen = !this.#isOpen
      this.#update()
    })
    more.className = 'more'
    more.ariaExpanded = String(this.#isOpen)
    return more
  }

  #listOf(works: Work[]): HTMLElement {
    const list = make('ul', '', { hidden: !this.#isOpen })
    for (const work of works) {
      const row = make('li')
      row.append(make('span', '', { textContent: work.text }), this.#discardButton(work))
      list.append(row)
    }
    return list
  }

  #discardButton(work: Work): HTMLElement {
    return button(texts.NLS_discard, () => {
      if (this.#take(work)) work.giveUp?.()
    })
  }
}

function button(textContent: string, act: () => void): HTMLElement {
  const onclick = (event: MouseEvent) => isSecondClick(event) || act()
  return make('button', '', { type: 'button', textContent, onclick })
}
