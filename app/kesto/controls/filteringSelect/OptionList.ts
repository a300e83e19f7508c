import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import make from 'toolkit/make'
import stayBeside from 'toolkit/stayBeside'
import { getRandomString } from '../../utils/texts'

/** Extra rows above and below, so that fast scrolling shows no gaps. */
const reserve = 4

/**
 * The options of a field, above everything else on the page. Only those in view are rendered, so that ten thousand are
 * as fast as ten. The focus stays in the field, which tells screen readers about the active option.
 */
export default class OptionList extends Control<{ choose: number }> {
  readonly id = `list_${getRandomString()}`
  #labels: readonly string[] = []
  #chosen = -1
  #active = -1
  #rows = new Map<number, HTMLElement>()
  #rowsNode = make('div', 'rows', { role: 'presentation' })
  #staying?: Handle

  constructor(label: string) {
    super({ template: '<div class="kesto-option-list" popover="manual" role="listbox"></div>' })
    this.domNode.id = this.id
    this.domNode.ariaLabel = label
    this.domNode.append(this.#rowsNode)
    this.own({ remove: () => this.close() })
    this.listen(this.domNode, 'scroll', () => this.layOut(), { passive: true })
    this.listen(this.domNode, 'mousedown', (event) => event.preventDefault())
    this.listen(this.domNode, 'click', ({ target }) => {
      const index = [...this.#rows].find(([, row]) => row.contains(target as Node))?.[0]
      if (index !== undefined) this.emit('choose', index)
    })
  }

  get isOpen(): boolean {
    return !!this.#staying
  }

  get active(): number {
    return this.#active
  }

  /** The ID of the active option's element, or empty if none is active. */
  get activeId(): string {
    return (this.isOpen && this.#rows.get(this.#active)?.id) || ''
  }

  open(around: HTMLElement): void {
    if (this.isOpen) return
    this.domNode.style.minInlineSize = `${around.offsetWidth}px`
    this.domNode.showPopover()
    this.#staying = stayBeside(this.domNode, around)
  }

  close(): void {
    if (!this.isOpen) return
    this.#staying?.remove()
    this.#staying = undefined
    if (this.domNode.matches(':popover-open')) this.domNode.hidePopover()
  }

  /** Fills the list, which must be open. */
  show(labels: readonly string[], { chosen = -1, active = -1, empty = '' } = {}): void {
    this.#labels = labels
    this.#chosen = chosen
    this.#rows.clear()
    this.#rowsNode.replaceChildren()
    this.#rowsNode.style.blockSize = labels.length ? `${labels.length * this.rowHeight}px` : ''
    if (!labels.length) this.#rowsNode.append(make('p', 'empty', { role: 'status', textContent: empty }))
    this.domNode.scrollTop = 0
    this.activate(active)
  }

  /** Activates an option, and scrolls it into view. */
  activate(index: number): void {
    this.#rows.get(this.#active)?.classList.remove('active')
    this.#active = Math.min(index, this.#labels.length - 1)
    if (this.#active >= 0) {
      const { domNode, rowHeight } = this
      const top = this.#active * rowHeight
      const lowest = top + rowHeight - domNode.clientHeight
      domNode.scrollTop = Math.max(lowest, Math.min(top, domNode.scrollTop))
    }
    this.layOut()
    this.#rows.get(this.#active)?.classList.add('active')
  }

  private get rowHeight(): number {
    return Number.parseFloat(getComputedStyle(this.domNode).getPropertyValue('--row'))
  }

  private layOut(): void {
    const { scrollTop, clientHeight } = this.domNode
    const { rowHeight } = this
    const first = Math.max(0, Math.floor(scrollTop / rowHeight) - reserve)
    const last = Math.min(this.#labels.length, Math.ceil((scrollTop + clientHeight) / rowHeight) + reserve)
    const wanted = new Set(Array.from({ length: Math.max(0, last - first) }, (_, step) => first + step))
    if (this.#active >= 0) wanted.add(this.#active)
    for (const [index, row] of this.#rows) {
      if (wanted.has(index)) continue
      row.remove()
      this.#rows.delete(index)
    }
    for (const index of wanted) {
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
    row.ariaSelected = String(index === this.#chosen)
    row.ariaPosInSet = String(index + 1)
    row.ariaSetSize = String(this.#labels.length)
    return row
  }
}
