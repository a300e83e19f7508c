import kernel from '../kernel'
import type { WebMapJSON } from '../orlune/webMap/WebMap'
import readDescription from '../readDescription'
import BasemapLayer, { type BasemapLayerJSON } from './BasemapLayer'

export interface BasemapOptions {
  id?: string
  title?: string
  thumbnailUrl?: string
  layers?: BasemapLayer[]
  /** The ID of the portal's web map that contains the layers. */
  itemId?: string
}

/** A basemap: its name, its thumbnail, and its layers from the bottom up. */
export default class Basemap {
  readonly declaredClass = 'corvane.controls.Basemap'
  id: string
  title: string
  thumbnailUrl: string
  layers?: BasemapLayer[]
  itemId?: string

  constructor(
    { id = '', title = '', thumbnailUrl = '', layers, itemId }: BasemapOptions,
    /** The gallery that shows the basemap and reports its errors. */
    public basemapGallery?: { onError(message: string): void },
  ) {
    this.id = id
    this.title = title
    this.thumbnailUrl = thumbnailUrl
    this.layers = layers
    this.itemId = itemId
    if (!layers && !itemId)
      console.error(`${this.declaredClass}: unable to find the 'layers' property in parameters`)
  }

  /** Loads the layers from the portal's item when they are first needed. */
  getLayers(sharingUrl?: string): BasemapLayer[] | Promise<BasemapLayer[]> {
    if (this.layers || !this.itemId) return this.layers ?? []
    return this.#loadLayers(
      `${sharingUrl || kernel._orluneUrl}/content/items/${encodeURIComponent(this.itemId)}/data`,
    )
  }

  async #loadLayers(url: string): Promise<BasemapLayer[]> {
    try {
      const data = await readDescription<WebMapJSON>(url)
      if (!data.baseMap) {
        this.reportNoAccess()
        return []
      }
      const entries = (data.baseMap.baseMapLayers ?? []) as BasemapLayerJSON[]
      this.layers = entries.map((entry) => new BasemapLayer(entry))
      return this.layers
    } catch (error) {
      this.reportNoAccess()
      throw error
    }
  }

  reportNoAccess(): void {
    const message = `${this.declaredClass}: could not access basemap item.`
    if (this.basemapGallery) this.basemapGallery.onError(message)
    else console.error(message)
  }
}
