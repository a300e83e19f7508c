import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import keepNextTo from 'toolkit/keepNextTo'
import make from 'toolkit/make'
import { getRandomString } from '../../utils/texts'

/** Extra rows above and below, so that fast scrolling shows no gaps. */
const overscan = 4

/**
 * The options of a field, above everything else on the page. Only those in view are rendered, so that ten thousand are
 * as fast as ten. The focus stays in the field, which tells screen readers about the active option.
 */
export default class OptionList extends Control<{ select: number }> {
  readonly id = `list_${getRandomString()}`
  #labels: readonly string[] = []
  #selectedIndex = -1
  #activeIndex = -1
  #rows = new Map<number, HTMLElement>()
  #rowsNode = make('div', 'rows', { role: 'presentation' })
  #positionHandle?: Handle

  constructor(label: string) {
    super({ template: '<div class="kesto-option-list" popover="manual" role="listbox"></div>' })
    this.domNode.id = this.id
    this.domNode.ariaLabel = label
    this.domNode.append(this.#rowsNode)
    this.own({ remove: () => this.close() })
    this.listen(this.domNode, 'scroll', () => this.renderRows(), { passive: true })
    this.listen(this.domNode, 'mousedown', (event) => event.preventDefault())
    this.listen(this.domNode, 'click', ({ target }) => {
      const index = [...this.#rows].find(([, row]) => row.contains(target as Node))?.[0]
      if (index !== undefined) this.emit('select', index)
    })
  }

  get isOpen(): boolean {
    return !!this.#positionHandle
  }

  get activeIndex(): number {
    return this.#activeIndex
  }

  /** The ID of the active option's element, or empty if none is active. */
  get activeId(): string {
    return (this.isOpen && this.#rows.get(this.#activeIndex)?.id) || ''
  }

  open(anchor: HTMLElement): void {
    if (this.isOpen) return
    this.domNode.style.minInlineSize = `${anchor.offsetWidth}px`
    this.domNode.showPopover()
    this.#positionHandle = keepNextTo(this.domNode, anchor)
  }

  close(): void {
    if (!this.isOpen) return
    this.#positionHandle?.remove()
    this.#positionHandle = undefined
    if (this.domNode.matches(':popover-open')) this.domNode.hidePopover()
  }

  /** Fills the list, which must be open. */
  show(labels: readonly string[], { selectedIndex = -1, activeIndex = -1, empty = '' } = {}): void {
    this.#labels = labels
    this.#selectedIndex = selectedIndex
    this.#rows.clear()
    this.#rowsNode.replaceChildren()
    this.#rowsNode.style.blockSize = labels.length ? `${labels.length * this.rowHeight}px` : ''
    if (!labels.length) this.#rowsNode.append(make('p', 'empty', { role: 'status', textContent: empty }))
    this.domNode.scrollTop = 0
    this.activate(activeIndex)
  }

  /** Activates an option, and scrolls it into view. */
  activate(index: number): void {
    this.#rows.get(this.#activeIndex)?.classList.remove('active')
    this.#activeIndex = Math.min(index, this.#labels.length - 1)
    if (this.#activeIndex >= 0) {
      const { domNode, rowHeight } = this
      const top = this.#activeIndex * rowHeight
      const minScrollTop = top + rowHeight - domNode.clientHeight
      domNode.scrollTop = Math.max(minScrollTop, Math.min(top, domNode.scrollTop))
    }
    this.renderRows()
    this.#rows.get(this.#activeIndex)?.classList.add('active')
  }

  private get rowHeight(): number {
    return Number.parseFloat(getComputedStyle(this.domNode).getPropertyValue('--row-height'))
  }

  private renderRows(): void {
    const { scrollTop, clientHeight } = this.domNode
    const { rowHeight } = this
    const start = Math.max(0, Math.floor(scrollTop / rowHeight) - overscan)
    const end = Math.min(this.#labels.length, Math.ceil((scrollTop + clientHeight) / rowHeight) + overscan)
    const visibleIndexes = new Set(
      Array.from({ length: Math.max(0, end - start) }, (_, step) => start + step),
    )
    if (this.#activeIndex >= 0) visibleIndexes.add(this.#activeIndex)
    for (const [index, row] of this.#rows) {
      if (visibleIndexes.has(index)) continue
      row.remove()
      this.#rows.delete(index)
    }
    for (const index of visibleIndexes) {
      if (this.#rows.has(index)) continue
      const row = this.makeRow(index)
      row.style.insetBlockStart = `${index * rowHeight}px`
      this.#rows.set(index, row)
      this.#rowsNode.append(row)
    }
  }

  private makeRow(index: number): HTMLElement {
    const label = this.#labels[index]!
    const row = make('div', 'row', {
      role: 'option',
      id: `${this.id}_${index}`,
      textContent: label,
      title: label,
    })
    row.ariaSelected = String(index === this.#selectedIndex)
    row.ariaPosInSet = String(index + 1)
    row.ariaSetSize = String(this.#labels.length)
    return row
  }
}
