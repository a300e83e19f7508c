import Message from 'kesto/controls/Message'
import type Popup from 'kesto/controls/Popup'
import TileList from 'kesto/controls/TileList'
import SettingForm from 'kesto/SettingForm'
import { processUrlInWidgetConfig } from 'kesto/utils/manifest'
import store from 'toolkit/store'
import { adaptToMap, type Bookmark, bookmarksOf, listKey, numberDuplicates } from '../bookmarks'
import preview from '../preview'
import Edit from './Edit'
import type texts from './nls/strings.json'

interface Config extends Record<string, unknown> {
  bookmarks2D?: Bookmark[]
}

/** Sets the bookmarks that the widget shows to all users. */
export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-bookmark-setting'

  declare name: string
  edit?: Edit
  popup?: Popup
  private list = this.bound(
    'bookmarks2D',
    this.own(
      new TileList<Bookmark>(
        {
          addLabel: this.nls.add,
          getTile: (bookmark) => this.tileOf(bookmark),
          edit: (bookmark) => this.openEdit(bookmark),
          arrange: numberDuplicates,
        },
        this.attached('bookmarksDiv'),
      ),
    ),
  )

  /** The list as JSON, as it was when the page was opened. */
  #originalList = ''

  override startup(): void {
    super.startup()
    this.own({ remove: () => this.popup?.close() })
  }

  override setConfig(config: Config): void {
    super.setConfig(config)
    this.#originalList = JSON.stringify(this.bookmarks)
  }

  get bookmarks(): Bookmark[] {
    return this.list.getValue()
  }

  /** If the list has changed, `clearStored` deletes this browser's stored bookmarks, which would hide the new list. */
  override getConfig(clearStored?: boolean): Config | false {
    if (clearStored === true && JSON.stringify(this.bookmarks) !== this.#originalList) {
      const key = listKey(this.name, !!this.appConfig.map['3D'])
      for (const entry of store.getAll()) if (entry.key.startsWith(key)) store.remove(entry.key)
    }
    return super.getConfig()
  }

  /** An empty list starts with the bookmarks of the web map. */
  protected override complete(config: Config): Config {
    const { bookmarks2D: stored } = config
    if (!this.map) return config
    return {
      ...config,
      bookmarks2D: stored?.length ? adaptToMap(this.map, stored) : bookmarksOf(this.map),
    }
  }

  private tileOf(bookmark: Bookmark) {
    const { thumbnail, displayName = '' } = bookmark
    return {
      prefix: 'mark-item',
      imageUrl: processUrlInWidgetConfig(thumbnail || 'images/thumbnail_default.png', this.folderUrl),
      title: displayName,
      previewNodes: thumbnail || !this.map ? [] : preview(this.map, bookmark, { width: 130, height: 84 }),
    }
  }

  private openEdit(bookmark?: Bookmark): void {
    const { nls, folderUrl } = this
    const { portalUrl, itemId, mapOptions } = this.appConfig.map
    const edit = new Edit({ nls, folderUrl, portalUrl, itemId, mapOptions })
    this.edit = edit
    edit.setConfig(bookmark ?? { name: '', thumbnail: '', extent: this.map?.extent.toJson() })
    this.popup = edit.openDialog({
      title: bookmark ? nls.edit : nls.addBookmark,
      width: 640,
      onOk: () => {
        const edited = edit.getConfig()
        if (!edited.name || !edited.extent) {
          new Message({ text: nls.warning })
          return
        }
        this.popup!.close()
        this.list.putEntry(edited, bookmark)
      },
      onClose: () => {
        this.popup = this.edit = undefined
      },
    })
  }
}
