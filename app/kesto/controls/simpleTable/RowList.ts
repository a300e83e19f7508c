type Row = HTMLTableRowElement

/** Rows are grouped in sections of this size, which the browser skips while they are out of view. */
const sectionSize = 50

/**
 * The rows of a table, grouped in sections. The browser can skip whole sections, so that even tables with thousands of
 * rows scroll smoothly. Callers don't need to know about the sections.
 */
export default class RowList {
  constructor(private table: HTMLTableElement) {}

  get first(): Row | null {
    return this.table.tBodies[0]!.firstElementChild as Row | null
  }

  get last(): Row | null {
    return this.lastSection().lastElementChild as Row | null
  }

  all(): Row[] {
    return [...this.table.tBodies].flatMap((section) => [...section.rows])
  }

  at(position: number): Row | undefined {
    return this.all()[position]
  }

  has(row?: Element | null): row is Row {
    const section = row?.parentElement
    return section?.tagName === 'TBODY' && section.parentElement === this.table
  }

  next(row: Row): Row | null {
    return (row.nextElementSibling ??
      row.parentElement?.nextElementSibling?.firstElementChild ??
      null) as Row | null
  }

  previous(row: Row): Row | null {
    if (row.previousElementSibling) return row.previousElementSibling as Row
    const section = row.parentElement?.previousElementSibling
    return section?.tagName === 'TBODY' ? (section.lastElementChild as Row) : null
  }

  append(row: Row): void {
    let section = this.lastSection()
    if (section.childElementCount >= sectionSize) {
      const next = section.cloneNode() as HTMLTableSectionElement
      section.after(next)
      section = next
    }
    section.append(row)
  }

  moveBefore(row: Row, next: Row): void {
    this.remove(row)
    next.before(row)
  }

  /** Also removes a section that becomes empty, unless it is the only one. */
  remove(row: Row): void {
    const section = row.parentElement
    row.remove()
    if (section && !section.childElementCount && this.table.tBodies.length > 1) section.remove()
  }

  clear(): void {
    const [first, ...others] = [...this.table.tBodies]
    first!.replaceChildren()
    for (const section of others) section.remove()
  }

  private lastSection(): HTMLTableSectionElement {
    const { tBodies } = this.table
    return tBodies[tBodies.length - 1]!
  }
}
