import type Popup from 'kesto/controls/Popup'
import TileList from 'kesto/controls/TileList'
import SettingForm from 'kesto/SettingForm'
import { isEqual } from 'kesto/utils/values'
import { stripHTML } from 'toolkit/html'
import utils, { type BasemapRecord } from '../utils'
import Edit from './Edit'
import type texts from './nls/strings.json'

interface Config extends Record<string, unknown> {
  basemapGallery?: { basemaps?: BasemapRecord[] }
}

/** Sets which basemaps the widget offers. */
export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-basemapgallery-setting'

  popup?: Popup
  private list = this.bound(
    'basemapGallery.basemaps',
    this.own(
      new TileList<BasemapRecord>(
        {
          addLabel: this.nls.add,
          getTile: (basemap) => this.tileOf(basemap),
          edit: (basemap) => this._openEdit(basemap),
        },
        this.attached('baseMapsDiv'),
      ),
    ),
    // Don't store the portal's basemaps if they are unchanged, so that the widget always shows the current ones.
    {
      store: (basemaps: BasemapRecord[]) => (isEqual(basemaps, this.#portalBasemaps) ? undefined : basemaps),
    },
  )
  /** The portal's basemaps, if they filled an empty list. */
  #portalBasemaps?: BasemapRecord[]

  override startup(): void {
    // Without a map, stored basemaps can still be edited, except in 3D applications.
    this.list.domNode.hidden = !this.map && !!this.appConfig.map['3D']
    super.startup()
    this.own({ remove: () => this.popup?.close() })
  }

  get basemaps(): BasemapRecord[] {
    return this.list.getValue()
  }

  /** Fills an empty list with the portal's basemaps. Authors can add their own while these load, or if that fails. */
  override setConfig(config: Config): void {
    super.setConfig(config)
    const { map, appConfig, basemaps } = this
    const shouldLoad = !!map && !basemaps.length
    this.#portalBasemaps = undefined
    void this.load(
      () => (shouldLoad ? utils._loadPortalBaseMaps(appConfig.portalUrl ?? '', map.spatialReference) : []),
      (found) => {
        const titles = new Set(this.basemaps.map(({ title }) => title))
        const others = found.filter(({ title }) => !titles.has(title))
        if (!this.basemaps.length) this.#portalBasemaps = others
        if (others.length) this.list.setValue([...others, ...this.basemaps])
      },
      this.attached('portalNode'),
    )
  }

  private tileOf({ title = '', thumbnailUrl, spatialReference }: BasemapRecord) {
    // If the coordinate system is unknown, don't warn.
    const fits =
      !this.map ||
      !spatialReference?.wkid ||
      utils.isSameReference(this.map?.spatialReference, spatialReference)
    return {
      prefix: 'map-item',
      imageUrl: utils.getThumbnail(thumbnailUrl, this.folderUrl),
      title: stripHTML(title),
      warning: fits ? undefined : this.nls.invalidBasemapUrl2,
    }
  }

  _openEdit(basemap?: BasemapRecord): void {
    const { nls, folderUrl, map, basemaps } = this
    const edit = new Edit({ nls, folderUrl, map, basemap, basemaps })
    this.popup = edit.openDialog({
      title: stripHTML(basemap?.title || nls.addlayer),
      width: 840,
      onOk: () => {
        const edited = edit._getEditedBaseMap()
        this.popup!.close()
        this.list.putEntry(edited, basemap)
      },
      onClose: () => {
        this.popup = undefined
      },
    })
  }
}
