/** The values of a statement. They are passed as parameters and never become part of the SQL text. */
export default class Values {
  readonly list: unknown[] = []

  /** Adds a value and returns its placeholder, with the type that the database should read it as. */
  add(value: unknown, type: string): string {
    this.list.push(value)
    return `$${this.list.length}::${type}`
  }
}
