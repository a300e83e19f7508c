import Control from 'toolkit/Control'
import { listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import navigateWithArrows, { alongLine } from 'toolkit/navigateWithArrows'
import type { GridColumn } from './GridColumn'
import type { RowOrder } from './GridStore'

interface Events {
  sort: [column: GridColumn]
  /** A column's width has changed. */
  resize: []
  /** The user wants a column to fit its content. */
  fit: [column: GridColumn]
  move: [column: GridColumn, to: number]
}

const narrowest = 40
/** Pixels for each key press. */
const keyStep = 16
/** Milliseconds after which a finger that rests on a title can drag it. A faster finger scrolls. */
const hold = 400
/** Pixels that the pointer may move during a click. */
const slack = 4

/**
 * The titles of a grid's columns. Clicking a title sorts, dragging it moves the column, and dragging its end edge
 * resizes it. On the keyboard, Enter sorts, Ctrl with an arrow key moves a column, and Shift with one resizes it.
 */
export default class GridHead extends Control<Events> {
  #columns: GridColumn[] = []
  #drag?: AbortController

  constructor() {
    super({ template: '<div role="row" aria-rowindex="1" class="row"></div>' })
    const { domNode } = this
    this.listen(domNode, 'click', ({ target }) => this.sort(target))
    this.listen(domNode, 'keydown', (event) => this.press(event))
    this.listen(domNode, 'pointerdown', (event) => this.take(event))
    this.listen(domNode, 'dblclick', ({ target }) => {
      if (isEdge(target)) this.emit('fit', this.#columns[this.indexOf(target)]!)
    })
    // A finger that rests on a title starts to drag it, and must not open a context menu.
    this.listen(domNode, 'contextmenu', (event) => this.#drag && event.preventDefault())
    this.own(navigateWithArrows(domNode, '.title', alongLine))
    this.own({ remove: () => this.#drag?.abort() })
  }

  show(columns: GridColumn[], order: RowOrder | undefined): void {
    const focused = this.#columns[this.indexOf(document.activeElement)]
    const stop = focused ?? columns[0]
    this.#columns = columns
    const check = make('span', 'check', { ariaHidden: 'true' })
    this.domNode.replaceChildren(check, ...columns.map((column) => makeTitle(column, order, column === stop)))
    if (focused) this.titles[columns.indexOf(focused)]?.focus({ preventScroll: true })
  }

  private get titles(): HTMLElement[] {
    return [...this.domNode.querySelectorAll<HTMLElement>('.title')]
  }

  private indexOf(target: EventTarget | null): number {
    const title = (target as Element | null)?.closest<HTMLElement>('.title')
    return title ? this.titles.indexOf(title) : -1
  }

  private sort(target: EventTarget | null): void {
    const column = this.#columns[this.indexOf(target)]
    if (column?.sortable && !isEdge(target)) this.emit('sort', column)
  }

  private press(event: KeyboardEvent): void {
    const { key, target } = event
    const at = this.indexOf(target)
    const column = this.#columns[at]
    const step = alongLine()[key]
    if (!column) return
    if (key === 'Enter' || key === ' ') this.sort(target)
    else if (step && (event.ctrlKey || event.metaKey)) this.moveTo(column, at + step)
    else if (step && event.shiftKey) this.widen(column, (column.width ?? 0) + step * keyStep)
    else return
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  private moveTo(column: GridColumn, to: number): void {
    if (to >= 0 && to < this.#columns.length && this.#columns[to] !== column) this.emit('move', column, to)
  }

  private widen(column: GridColumn, width: number): void {
    column.width = Math.max(narrowest, Math.round(width))
    this.emit('resize')
  }

  private take(event: PointerEvent): void {
    const column = this.#columns[this.indexOf(event.target)]
    if (!column || event.button !== 0 || !event.isPrimary) return
    this.#drag?.abort()
    const drag = (this.#drag = new AbortController())
    const { signal } = drag
    const stop = () => {
      drag.abort()
      this.#drag = undefined
    }
    listen(document, 'selectstart', (selection) => selection.preventDefault(), { signal })
    listen(window, 'pointercancel', stop, { signal })
    if (isEdge(event.target)) this.dragEdge(event, column, signal)
    else this.dragTitle(event, column, signal)
    listen(window, 'pointerup', stop, { signal })
  }

  private dragEdge({ clientX }: PointerEvent, column: GridColumn, signal: AbortSignal): void {
    const { width = 0 } = column
    const direction = isRTL ? -1 : 1
    listen(window, 'pointermove', (at) => this.widen(column, width + direction * (at.clientX - clientX)), {
      signal,
    })
  }

  private dragTitle(start: PointerEvent, column: GridColumn, signal: AbortSignal): void {
    const from = this.#columns.indexOf(column)
    const title = this.titles[from]!
    const isFinger = start.pointerType === 'touch'
    let isHeld = !isFinger
    let to: number | undefined
    const timer = setTimeout(() => {
      isHeld = true
      title.classList.add('dragged')
    }, hold)
    listen(
      window,
      'pointermove',
      ({ clientX }) => {
        const way = clientX - start.clientX
        if (!isHeld || (to === undefined && Math.abs(way) < slack)) return
        title.classList.add('dragged')
        title.style.translate = `${way}px`
        to = this.targetAt(clientX, from)
      },
      { signal },
    )
    // Otherwise, the browser scrolls.
    listen(this.domNode, 'touchmove', (event) => isHeld && event.preventDefault(), { signal, passive: false })
    listen(
      window,
      'pointerup',
      () => {
        if (to === undefined) return
        // Releasing a dragged title isn't a click on it.
        listen(window, 'click', (event) => event.stopPropagation(), {
          capture: true,
          once: true,
          signal: soon(),
        })
        this.moveTo(column, to)
      },
      { signal },
    )
    signal.addEventListener('abort', () => {
      clearTimeout(timer)
      title.classList.remove('dragged')
      title.style.translate = ''
      this.markPlace()
    })
  }

  /** The index that a title gets if it is dropped at `x`. */
  private targetAt(x: number, from: number): number {
    const boxes = this.titles.map((title) => title.getBoundingClientRect())
    const middles = boxes.map(({ left, width }) => left + width / 2)
    const isBefore = (middle: number) => (isRTL ? middle > x : middle < x)
    const to = middles.filter((middle, index) => index !== from && isBefore(middle)).length
    this.markPlace(to, from)
    return to
  }

  private markPlace(to?: number, from = 0): void {
    for (const [index, title] of this.titles.entries()) {
      title.classList.toggle('place-before', index === to && to < from)
      title.classList.toggle('place-after', index === to && to > from)
    }
  }
}

function makeTitle(column: GridColumn, order: RowOrder | undefined, isStop: boolean): HTMLElement {
  const { label, className = '', align = '', sortable } = column
  const title = make('div', `title ${align} ${className}`, {
    role: 'columnheader',
    tabIndex: isStop ? 0 : -1,
    title: label,
  })
  title.classList.toggle('sortable', !!sortable)
  title.append(make('span', 'label', { textContent: label }), make('span', 'edge'))
  if (order?.attribute === column.field) title.ariaSort = order.descending ? 'descending' : 'ascending'
  return title
}

function isEdge(target: EventTarget | null): boolean {
  return (target as Element).classList.contains('edge')
}

/** If a click follows the release, it comes at once. */
function soon(): AbortSignal {
  return AbortSignal.timeout(50)
}
