/** The initial data of a table can't be used. */
export default class TableUnfit extends Error {
  override name = 'TableUnfit'

  constructor(table: string, reason: string) {
    super(`The table "${table}" can't be created. ${reason}`)
  }
}
