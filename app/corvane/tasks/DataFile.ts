/** A file as a task's input or output, with its URL or the ID that it got when it was uploaded. */
export default class DataFile {
  readonly declaredClass = 'corvane.tasks.DataFile'
  url: string | null = null
  itemID: string | null = null

  constructor(json?: { url?: string | null; itemID?: string | null } | null) {
    Object.assign(this, json)
  }

  toJson(): { url?: string; itemID?: string } {
    const { url, itemID } = this
    return { ...(url && { url }), ...(itemID && { itemID }) }
  }
}
