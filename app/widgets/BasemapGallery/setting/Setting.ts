import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import EditableTile from 'kesto/controls/EditableTile'
import LoadingShelter from 'kesto/controls/LoadingShelter'
import type Popup from 'kesto/controls/Popup'
import appUtils from 'kesto/utils'
import utils, { type BasemapRecord } from '../utils'
import Edit from './Edit'

interface Config extends Record<string, unknown> {
  basemapGallery?: { basemaps?: BasemapRecord[] }
}

/** The base maps that the widget offers. */
export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-basemapgallery-setting'

  declare config: Config
  basemaps: BasemapRecord[] = []
  popup?: Popup
  #tiles: EditableTile[] = []
  /** Counts the configurations shown; the portal's answer for an earlier one is dropped. */
  #edition = 0

  override startup(): void {
    super.startup()
    this.listen(this.attached('addNode'), 'click', () => this.onAddBaseMapClick())
    this.own({ remove: () => this.popup?.close() })
    if (this.map) {
      this.config.basemapGallery ??= {}
      this.setConfig(this.config)
    } else this.attached('baseMapsDiv').hidden = true
  }

  override setConfig(config: Config): void {
    this.config = config
    this.#edition++
    this.basemaps = (config.basemapGallery?.basemaps ?? []).map(
      ({ title, thumbnailUrl, layers, spatialReference }) => ({
        ...{ title, thumbnailUrl, layers, spatialReference },
      }),
    )
    this.refreshMapGallary()
    if (!this.basemaps.length) void this.takeFromPortal()
  }

  private async takeFromPortal(): Promise<void> {
    const edition = this.#edition
    const shelter = new LoadingShelter().placeAt(this.attached('baseMapsDiv'))
    shelter.startup()
    try {
      const found = await utils._loadPortalBaseMaps(this.appConfig.portalUrl ?? '', this.map.spatialReference)
      if (edition !== this.#edition || this.destroyed) return
      // What was added in the meantime stays.
      this.basemaps.unshift(...found.filter(({ title }) => this._findBaseMapByTitle(title) < 0))
      this.refreshMapGallary()
    } catch (error) {
      console.error('The base maps of the portal could not be read.', error)
    } finally {
      shelter.destroy()
    }
  }

  override getConfig(): Config {
    this.config.basemapGallery = { ...this.config.basemapGallery, basemaps: this.basemaps }
    return this.config
  }

  _findBaseMapByTitle(title?: string): number {
    return this.basemaps.findIndex((basemap) => basemap.title === title)
  }

  onAddBaseMapClick(): void {
    this._openEdit()
  }

  refreshMapGallary(): boolean {
    for (const tile of this.#tiles.splice(0)) tile.destroy()
    this.#tiles = this.basemaps
      .filter(({ title }) => title)
      .map((basemap) => this.tileOf(basemap).placeAt(this.attached('addNode'), 'before'))
    return true
  }

  private tileOf(basemap: BasemapRecord): EditableTile {
    basemap.thumbnailUrl ||= `${this.folderUrl}images/default.jpg`
    const { title, thumbnailUrl, spatialReference } = basemap
    // Where nothing is said of the system, nothing can be wrong with it.
    const fits = !spatialReference?.wkid || utils.isSameReference(this.map.spatialReference, spatialReference)
    return new EditableTile({
      prefix: 'map-item',
      picture: utils.getThumbnail(thumbnailUrl, this.folderUrl),
      title: appUtils.stripHTML(title!),
      warning: fits ? undefined : String(this.nls['invalidBasemapUrl2']),
      onEdit: () => this._openEdit(basemap),
      onDelete: () => {
        this.basemaps.splice(this.basemaps.indexOf(basemap), 1)
        this.refreshMapGallary()
      },
    })
  }

  _openEdit(basemap?: BasemapRecord): void {
    const { nls, folderUrl, map, basemaps } = this
    const edit = new Edit({ nls, folderUrl, map, basemap, basemaps })
    this.popup = edit.openDialog({
      title: appUtils.stripHTML(basemap?.title || String(nls['addlayer'])),
      width: 840,
      onOk: () => edit._onEditOk(this),
      onClose: () => {
        this.popup = undefined
      },
    })
  }
}
