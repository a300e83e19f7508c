/** The initial data of a table can't be used. */
export default class TableNotUsable extends Error {
  override name = 'TableNotUsable'

  constructor(table: string, reason: string) {
    super(`The table "${table}" can't be created. ${reason}`)
  }
}
