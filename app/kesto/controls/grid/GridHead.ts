import Control from 'toolkit/Control'
import { listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import navigateWithArrows, { horizontalArrows } from 'toolkit/navigateWithArrows'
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

const minWidth = 40
/** Pixels for each key press. */
const keyStep = 16
/** Milliseconds after which a finger that rests on a title can drag it. A faster finger scrolls. */
const longPressTime = 400
/** Pixels that the pointer may move during a click. */
const clickTolerance = 4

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
    this.listen(domNode, 'keydown', (event) => this.handleKey(event))
    this.listen(domNode, 'pointerdown', (event) => this.startDrag(event))
    this.listen(domNode, 'dblclick', ({ target }) => {
      if (isEdge(target)) this.emit('fit', this.#columns[this.indexOf(target)]!)
    })
    // A finger that rests on a title starts to drag it, and must not open a context menu.
    this.listen(domNode, 'contextmenu', (event) => this.#drag && event.preventDefault())
    this.own(navigateWithArrows(domNode, '.title', horizontalArrows))
    this.own({ remove: () => this.#drag?.abort() })
  }

  show(columns: GridColumn[], order: RowOrder | undefined): void {
    const focused = this.#columns[this.indexOf(document.activeElement)]
    const tabStop = focused ?? columns[0]
    this.#columns = columns
    const check = make('span', 'check', { ariaHidden: 'true' })
    this.domNode.replaceChildren(
      check,
      ...columns.map((column) => makeTitle(column, order, column === tabStop)),
    )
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

  private handleKey(event: KeyboardEvent): void {
    const { key, target } = event
    const index = this.indexOf(target)
    const column = this.#columns[index]
    const step = horizontalArrows()[key]
    if (!column) return
    if (key === 'Enter' || key === ' ') this.sort(target)
    else if (step && (event.ctrlKey || event.metaKey)) this.moveTo(column, index + step)
    else if (step && event.shiftKey) this.setWidth(column, (column.width ?? 0) + step * keyStep)
    else return
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  private moveTo(column: GridColumn, index: number): void {
    if (index >= 0 && index < this.#columns.length && this.#columns[index] !== column)
      this.emit('move', column, index)
  }

  private setWidth(column: GridColumn, width: number): void {
    column.width = Math.max(minWidth, Math.round(width))
    this.emit('resize')
  }

  private startDrag(event: PointerEvent): void {
    const column = this.#columns[this.indexOf(event.target)]
    if (!column || event.button !== 0 || !event.isPrimary) return
    this.#drag?.abort()
    const drag = (this.#drag = new AbortController())
    const { signal } = drag
    const endDrag = () => {
      drag.abort()
      this.#drag = undefined
    }
    listen(document, 'selectstart', (selectEvent) => selectEvent.preventDefault(), { signal })
    listen(window, 'pointercancel', endDrag, { signal })
    if (isEdge(event.target)) this.dragEdge(event, column, signal)
    else this.dragTitle(event, column, signal)
    listen(window, 'pointerup', endDrag, { signal })
  }

  private dragEdge({ clientX }: PointerEvent, column: GridColumn, signal: AbortSignal): void {
    const { width = 0 } = column
    const direction = isRTL ? -1 : 1
    listen(
      window,
      'pointermove',
      (moveEvent) => this.setWidth(column, width + direction * (moveEvent.clientX - clientX)),
      {
        signal,
      },
    )
  }

  private dragTitle(start: PointerEvent, column: GridColumn, signal: AbortSignal): void {
    const from = this.#columns.indexOf(column)
    const title = this.titles[from]!
    const isTouch = start.pointerType === 'touch'
    let canDrag = !isTouch
    let dropIndex: number | undefined
    const timer = setTimeout(() => {
      canDrag = true
      title.classList.add('dragged')
    }, longPressTime)
    listen(
      window,
      'pointermove',
      ({ clientX }) => {
        const distance = clientX - start.clientX
        if (!canDrag || (dropIndex === undefined && Math.abs(distance) < clickTolerance)) return
        title.classList.add('dragged')
        title.style.translate = `${distance}px`
        dropIndex = this.findDropIndex(clientX, from)
      },
      { signal },
    )
    // Otherwise, the browser scrolls.
    listen(this.domNode, 'touchmove', (event) => canDrag && event.preventDefault(), {
      signal,
      passive: false,
    })
    listen(
      window,
      'pointerup',
      () => {
        if (dropIndex === undefined) return
        // Releasing a dragged title isn't a click on it.
        listen(window, 'click', (event) => event.stopPropagation(), {
          capture: true,
          once: true,
          signal: shortTimeout(),
        })
        this.moveTo(column, dropIndex)
      },
      { signal },
    )
    signal.addEventListener('abort', () => {
      clearTimeout(timer)
      title.classList.remove('dragged')
      title.style.translate = ''
      this.markDropTarget()
    })
  }

  /** The index that a title gets if it is dropped at `x`. */
  private findDropIndex(x: number, from: number): number {
    const boxes = this.titles.map((title) => title.getBoundingClientRect())
    const centers = boxes.map(({ left, width }) => left + width / 2)
    const isBefore = (center: number) => (isRTL ? center > x : center < x)
    const dropIndex = centers.filter((center, index) => index !== from && isBefore(center)).length
    this.markDropTarget(dropIndex, from)
    return dropIndex
  }

  private markDropTarget(dropIndex?: number, from = 0): void {
    for (const [index, title] of this.titles.entries()) {
      title.classList.toggle('drop-before', index === dropIndex && dropIndex < from)
      title.classList.toggle('drop-after', index === dropIndex && dropIndex > from)
    }
  }
}

function makeTitle(column: GridColumn, order: RowOrder | undefined, isTabStop: boolean): HTMLElement {
  const { label, className = '', align = '', sortable } = column
  const title = make('div', `title ${align} ${className}`, {
    role: 'columnheader',
    tabIndex: isTabStop ? 0 : -1,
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

/** Lasts long enough for the click that follows a release, but not for the user's next click. */
function shortTimeout(): AbortSignal {
  return AbortSignal.timeout(50)
}
