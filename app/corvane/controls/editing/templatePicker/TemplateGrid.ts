import Control from 'toolkit/Control'
import make from 'toolkit/make'
import TypeAhead from 'toolkit/TypeAhead'

export interface CellGroup {
  /** The heading above the cells. */
  name?: string
  cells: HTMLElement[]
}

export interface GridLayout {
  columns: number
  /** How many rows are visible without scrolling. Defaults to all. */
  rows?: number | null
}

/** Rows of cells that users can select. Arrow keys move between cells, and letters to the next match. */
export default class TemplateGrid extends Control<{ choose: [cell: HTMLElement] }> {
  /** Shown if there are no cells. */
  noDataMessage = ''
  /** The cells by rows. */
  #rows: HTMLElement[][] = []
  #typing = new TypeAhead()

  constructor(label: string) {
    super({ template: '<div class="grid" role="listbox"></div>' })
    this.domNode.ariaLabel = label
    this.listen(this.domNode, 'click', ({ target }) => {
      const cell = cellAt(target)
      if (cell) this.choose(cell)
    })
    this.listen(this.domNode, 'keydown', (event) => this.press(event))
  }

  get cells(): HTMLElement[] {
    return this.#rows.flat()
  }

  /** Focuses the cell that the Tab key stops at. */
  focus(): void {
    this.cells.find(isStop)?.focus()
  }

  show(groups: CellGroup[], { columns, rows }: GridLayout): void {
    const focused = cellAt(document.activeElement)
    const filled = groups.filter(({ cells }) => cells.length)
    this.#rows = filled.flatMap(({ cells }) =>
      Array.from({ length: Math.ceil(cells.length / columns) }, (_, row) =>
        cells.slice(row * columns, (row + 1) * columns),
      ),
    )
    this.domNode.style.setProperty('--columns', String(columns))
    this.domNode.replaceChildren(
      ...(filled.length ? filled.map(groupNode) : [make('p', 'noData', { textContent: this.noDataMessage })]),
    )
    this.#limitHeight(rows)
    this.makeStop(this.cells.find(isStop) ?? this.cells[0])
    // Cells lose the focus when they are inserted again.
    if (focused?.isConnected && this.domNode.contains(focused)) focused.focus({ preventScroll: true })
  }

  /** Marks a cell as selected, or none for null. */
  mark(selected: HTMLElement | null): void {
    for (const cell of this.cells) {
      cell.classList.toggle('selectedItem', cell === selected)
      cell.ariaSelected = String(cell === selected)
    }
    if (selected) this.makeStop(selected)
  }

  #limitHeight(rows?: number | null): void {
    const { style, children } = this.domNode
    const lines = [...children].flatMap((group) => [
      ...group.querySelectorAll<HTMLElement>(':scope > .groupName'),
      ...this.#rows.map(([first]) => first!).filter((cell) => group.contains(cell)),
    ])
    const beyond = rows ? lines[rows] : undefined
    style.maxBlockSize = beyond ? `${beyond.offsetTop - lines[0]!.offsetTop}px` : ''
  }

  /** Makes the Tab key stop at this cell only. */
  private makeStop(stop: HTMLElement | undefined): void {
    for (const cell of this.cells) cell.tabIndex = cell === stop ? 0 : -1
  }

  private choose(cell: HTMLElement): void {
    this.makeStop(cell)
    this.emit('choose', cell)
  }

  private press(event: KeyboardEvent): void {
    const cell = cellAt(event.target)
    if (!cell || event.altKey || event.ctrlKey || event.metaKey) return
    const next = this.#nextOf(cell, event.key)
    if (next) {
      this.makeStop(next)
      next.focus()
    } else if (event.key === 'Enter' || event.key === ' ') {
      if (!event.repeat) this.choose(cell)
    } else if (!event.key.startsWith('Arrow')) return
    event.preventDefault()
    // Otherwise, the map would also react to the key.
    event.stopPropagation()
  }

  #nextOf(cell: HTMLElement, key: string): HTMLElement | undefined {
    const { cells } = this
    const at = cells.indexOf(cell)
    const forward = getComputedStyle(this.domNode).direction === 'rtl' ? -1 : 1
    const row = this.#rows.findIndex((row) => row.includes(cell))
    const above = (step: number) => {
      const other = this.#rows[row + step]
      return other?.[Math.min(this.#rows[row]!.indexOf(cell), other.length - 1)]
    }
    switch (key) {
      case 'ArrowRight':
        return cells[at + forward]
      case 'ArrowLeft':
        return cells[at - forward]
      case 'ArrowDown':
        return above(1)
      case 'ArrowUp':
        return above(-1)
      case 'Home':
        return cells[0]
      case 'End':
        return cells.at(-1)
    }
    const found = this.#typing.find(key, cells, at)
    return found === undefined ? undefined : cells[found]
  }
}

function groupNode({ name, cells }: CellGroup): HTMLElement {
  const node = make('div', 'group', { role: name ? 'group' : 'presentation' })
  if (name) {
    node.ariaLabel = name
    const title = make('div', 'groupName', { ariaHidden: 'true' })
    title.append(make('bdi', '', { textContent: name }))
    node.append(title)
  }
  node.append(...cells)
  return node
}

function cellAt(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>('.templatePicker .cell') : null
}

function isStop({ tabIndex }: HTMLElement): boolean {
  return tabIndex === 0
}
