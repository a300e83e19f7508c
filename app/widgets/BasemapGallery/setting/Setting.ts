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

/** The base maps that the widget offers. */
export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-basemapgallery-setting'

  popup?: Popup
  private list = this.bound(
    'basemapGallery.basemaps',
    this.own(
      new TileList<BasemapRecord>(
        {
          add: this.nls.add,
          show: (basemap) => this.tileOf(basemap),
          edit: (basemap) => this._openEdit(basemap),
        },
        this.attached('baseMapsDiv'),
      ),
    ),
    // An empty list stands for what the portal offers, also later.
    { store: (basemaps: BasemapRecord[]) => (isEqual(basemaps, this.#offered) ? undefined : basemaps) },
  )
  /** What the list was filled with, where none was stored. */
  #offered?: BasemapRecord[]

  override startup(): void {
    // Where the map can't be opened, what is stored can still be seen and changed.
    this.list.domNode.hidden = !this.map && !!this.appConfig.map['3D']
    super.startup()
    this.own({ remove: () => this.popup?.close() })
  }

  get basemaps(): BasemapRecord[] {
    return this.list.getValue()
  }

  /** An empty list begins with what the portal offers; meanwhile, and without it, own base maps can be added. */
  override setConfig(config: Config): void {
    super.setConfig(config)
    const { map, appConfig, basemaps } = this
    const isWanted = !!map && !basemaps.length
    this.#offered = undefined
    void this.load(
      () => (isWanted ? utils._loadPortalBaseMaps(appConfig.portalUrl ?? '', map.spatialReference) : []),
      (found) => {
        const titles = new Set(this.basemaps.map(({ title }) => title))
        const others = found.filter(({ title }) => !titles.has(title))
        if (!this.basemaps.length) this.#offered = others
        if (others.length) this.list.setValue([...others, ...this.basemaps])
      },
      this.attached('portalNode'),
    )
  }

  private tileOf({ title = '', thumbnailUrl, spatialReference }: BasemapRecord) {
    // Where nothing is said of the system, nothing can be wrong with it.
    const fits =
      !this.map ||
      !spatialReference?.wkid ||
      utils.isSameReference(this.map?.spatialReference, spatialReference)
    return {
      prefix: 'map-item',
      picture: utils.getThumbnail(thumbnailUrl, this.folderUrl),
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
        this.list.keep(edited, basemap)
      },
      onClose: () => {
        this.popup = undefined
      },
    })
  }
}
