/** Milliseconds within which another letter continues the search text. */
const typingPause = 700

/** Finds rows of a list by their first letters. */
export default class TypeAhead {
  #text = ''
  #typedAt = 0

  /**
   * The index of the next row that starts with the letters typed so far. Undefined if there is none, or for other keys.
   */
  find(key: string, rows: HTMLElement[], currentIndex: number): number | undefined {
    const isContinued = Date.now() - this.#typedAt < typingPause && !!this.#text
    if (key.length !== 1 || (key === ' ' && !isContinued)) return undefined
    const text = (isContinued ? this.#text : '') + key.toLocaleLowerCase()
    this.#text = text
    this.#typedAt = Date.now()
    const { length } = rows
    const order = Array.from({ length }, (_, step) => (currentIndex + step + (isContinued ? 0 : 1)) % length)
    return order.find((index) => rows[index]!.textContent?.trim().toLocaleLowerCase().startsWith(text))
  }
}
