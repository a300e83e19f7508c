/** What a table shall begin with can't be taken. */
export default class TableUnfit extends Error {
  override name = 'TableUnfit'

  constructor(table: string, reason: string) {
    super(`The table "${table}" can't be created. ${reason}`)
  }
}
