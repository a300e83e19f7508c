/** Stores which rows have which text in a column, so that a new row doesn't have to be compared with thousands. */
export default class UniqueTexts {
  #rows = new Map<string, Set<Element>>()

  /** Whether another row has this text. Rows that an owner has removed from the table don't count. */
  has(text: string, except?: Element | null): boolean {
    return [...(this.#rows.get(text) ?? [])].some((row) => row !== except && row.parentNode)
  }

  set(row: Element, text: string, old?: string): void {
    if (old !== undefined) this.remove(row, old)
    const rows = this.#rows.get(text)
    if (rows) rows.add(row)
    else this.#rows.set(text, new Set([row]))
  }

  remove(row: Element, text: string): void {
    const rows = this.#rows.get(text)
    rows?.delete(row)
    if (!rows?.size) this.#rows.delete(text)
  }

  clear(): void {
    this.#rows.clear()
  }
}
