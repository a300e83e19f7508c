/** The values of a statement: each gets its place in the text and never stands there itself. */
export default class Values {
  readonly list: unknown[] = []

  /** The place of a value, with the type that it is to be read as. */
  add(value: unknown, type: string): string {
    this.list.push(value)
    return `$${this.list.length}::${type}`
  }
}
