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
export default class TemplateGrid extends Control<{ select: [cell: HTMLElement] }> {
  /** Shown if there are no cells. */
  noDataMessage = ''
  /** The cells by rows. */
  #rows: HTMLElement[][] = []
  #typeAhead = new TypeAhead()

  constructor(label: string) {
    super({ template: '<div class="grid" role="listbox"></div>' })
    this.domNode.ariaLabel = label
    this.listen(this.domNode, 'click', ({ target }) => {
      const cell = findCell(target)
      if (cell) this.selectCell(cell)
    })
    this.listen(this.domNode, 'keydown', (event) => this.handleKey(event))
  }

  get cells(): HTMLElement[] {
    return this.#rows.flat()
  }

  /** Focuses the cell that the Tab key stops at. */
  focus(): void {
    this.cells.find(isTabStop)?.focus()
  }

  show(groups: CellGroup[], { columns, rows }: GridLayout): void {
    const focused = this.cells.find((cell) => cell === document.activeElement)
    const filled = groups.filter(({ cells }) => cells.length)
    this.#rows = filled.flatMap(({ cells }) =>
      Array.from({ length: Math.ceil(cells.length / columns) }, (_, row) =>
        cells.slice(row * columns, (row + 1) * columns),
      ),
    )
    this.domNode.style.setProperty('--columns', String(columns))
    // Otherwise, the browser scrolls to the top when it removes the focused cell.
    focused?.blur()
    this.domNode.replaceChildren(
      ...(filled.length
        ? filled.map(createGroup)
        : [make('p', 'noData', { textContent: this.noDataMessage })]),
    )
    this.#limitHeight(rows)
    this.setTabStop(this.cells.find(isTabStop) ?? this.cells[0])
    // Cells lose the focus when they are inserted again.
    if (focused?.isConnected) focused.focus({ preventScroll: true })
  }

  /** Marks a cell as selected, or none for null. */
  markSelected(selected: HTMLElement | null): void {
    for (const cell of this.cells) {
      cell.classList.toggle('selectedItem', cell === selected)
      cell.ariaSelected = String(cell === selected)
    }
    if (selected) this.setTabStop(selected)
  }

  #limitHeight(rows?: number | null): void {
    const { style, children } = this.domNode
    const lines = [...children].flatMap((group) => [
      ...group.querySelectorAll<HTMLElement>(':scope > .groupName'),
      ...this.#rows.map(([first]) => first!).filter((cell) => group.contains(cell)),
    ])
    const firstHidden = rows ? lines[rows] : undefined
    style.maxBlockSize = firstHidden ? `${firstHidden.offsetTop - lines[0]!.offsetTop}px` : ''
  }

  /** Makes the Tab key stop at this cell only. */
  private setTabStop(stop: HTMLElement | undefined): void {
    for (const cell of this.cells) cell.tabIndex = cell === stop ? 0 : -1
  }

  private selectCell(cell: HTMLElement): void {
    this.setTabStop(cell)
    this.emit('select', cell)
  }

  private handleKey(event: KeyboardEvent): void {
    const cell = findCell(event.target)
    if (!cell || event.altKey || event.ctrlKey || event.metaKey) return
    const next = this.#findNext(cell, event.key)
    if (next) {
      this.setTabStop(next)
      next.focus()
    } else if (event.key === 'Enter' || event.key === ' ') {
      if (!event.repeat) this.selectCell(cell)
    } else if (!event.key.startsWith('Arrow')) return
    event.preventDefault()
    // Otherwise, the map would also react to the key.
    event.stopPropagation()
  }

  #findNext(cell: HTMLElement, key: string): HTMLElement | undefined {
    const { cells } = this
    const index = cells.indexOf(cell)
    const forward = getComputedStyle(this.domNode).direction === 'rtl' ? -1 : 1
    const rowIndex = this.#rows.findIndex((row) => row.includes(cell))
    const findAtRowOffset = (step: number) => {
      const otherRow = this.#rows[rowIndex + step]
      return otherRow?.[Math.min(this.#rows[rowIndex]!.indexOf(cell), otherRow.length - 1)]
    }
    switch (key) {
      case 'ArrowRight':
        return cells[index + forward]
      case 'ArrowLeft':
        return cells[index - forward]
      case 'ArrowDown':
        return findAtRowOffset(1)
      case 'ArrowUp':
        return findAtRowOffset(-1)
      case 'Home':
        return cells[0]
      case 'End':
        return cells.at(-1)
    }
    const foundIndex = this.#typeAhead.find(key, cells, index)
    return foundIndex === undefined ? undefined : cells[foundIndex]
  }
}

function createGroup({ name, cells }: CellGroup): HTMLElement {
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

function findCell(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>('.templatePicker .cell') : null
}

function isTabStop({ tabIndex }: HTMLElement): boolean {
  return tabIndex === 0
}
