/** A raster as a task's input or output, with its URL or the ID that it got when it was uploaded. */
export default class RasterData {
  readonly declaredClass = 'corvane.tasks.RasterData'
  url: string | null = null
  format: string | null = null
  itemID: string | null = null

  constructor(json?: { url?: string | null; format?: string | null; itemID?: string | null } | null) {
    Object.assign(this, json)
  }

  toJson(): { url?: string; format?: string; itemID?: string } {
    const { url, format, itemID } = this
    return { ...(url && { url }), ...(format && { format }), ...(itemID && { itemID }) }
  }
}
