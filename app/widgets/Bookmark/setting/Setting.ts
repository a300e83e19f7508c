import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import EditableTile from 'kesto/controls/EditableTile'
import Message from 'kesto/controls/Message'
import type Popup from 'kesto/controls/Popup'
import utils from 'kesto/utils'
import store from 'toolkit/store'
import { type Bookmark, bookmarksOf, listKey, nameApart } from '../bookmarks'
import preview from '../preview'
import Edit from './Edit'

interface Config extends Record<string, unknown> {
  bookmarks2D?: Bookmark[]
}

/** The views that the widget offers to everybody. */
export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-bookmark-setting'

  declare config: Config
  declare name: string
  /** The configuration's own list. */
  bookmarks: Bookmark[] = []
  popupState: '' | 'ADD' | 'EDIT' = ''
  editIndex: number | null = null
  edit?: Edit
  popup?: Popup
  #tiles: EditableTile[] = []

  override startup(): void {
    super.startup()
    this.listen(this.attached('addNode'), 'click', () => this.onAddBookmarkClick())
    this.own({ remove: () => this.popup?.close() })
    this.setConfig(this.config)
  }

  override setConfig(config: Config): void {
    this.config = config
    this.bookmarks = config.bookmarks2D ??= []
    if (!this.bookmarks.length && this.map) this.bookmarks.push(...bookmarksOf(this.map))
    this.displayBookmarks()
  }

  /** With the flag, this browser forgets what was kept in it, so that the widget shows the configured list again. */
  override getConfig(forgetsKept?: boolean): Config {
    if (forgetsKept === true) {
      const key = listKey(this.name, !!this.appConfig.map['3D'])
      for (const entry of store.getAll()) if (entry.key.startsWith(key)) store.remove(entry.key)
    }
    this.config.bookmarks2D = this.bookmarks
    return this.config
  }

  displayBookmarks(): void {
    nameApart(this.bookmarks)
    for (const tile of this.#tiles.splice(0)) tile.destroy()
    this.#tiles = this.bookmarks.map((bookmark) => {
      const { thumbnail, displayName = '' } = bookmark
      const tile = new EditableTile({
        prefix: 'mark-item',
        picture: utils.processUrlInWidgetConfig(thumbnail || 'images/thumbnail_default.png', this.folderUrl),
        title: displayName,
        onEdit: () => this._onmarkItemEditClick(bookmark),
        onDelete: () => this._onmarkItemDeleteClick(bookmark),
      })
      if (!thumbnail && this.map)
        tile.pictureNode.append(...preview(this.map, bookmark, { width: 130, height: 84 }))
      return tile.placeAt(this.attached('addNode'), 'before')
    })
  }

  onAddBookmarkClick(): void {
    this.popupState = 'ADD'
    this.openEdit(this.nls['addBookmark'], { name: '', thumbnail: '', extent: this.map.extent.toJson() })
  }

  _onmarkItemEditClick(bookmark: Bookmark): void {
    this.editIndex = this.bookmarks.indexOf(bookmark)
    this.popupState = 'EDIT'
    this.openEdit(this.nls['edit'], bookmark)
  }

  _onmarkItemDeleteClick(bookmark: Bookmark): void {
    this.bookmarks.splice(this.bookmarks.indexOf(bookmark), 1)
    this.displayBookmarks()
  }

  private openEdit(title: unknown, bookmark: Bookmark): void {
    const { nls, folderUrl } = this
    const { portalUrl, itemId, mapOptions } = this.appConfig.map
    const edit = new Edit({ nls, folderUrl, portalUrl, itemId, mapOptions })
    this.edit = edit
    edit.setConfig(bookmark)
    this.popup = edit.openDialog({
      title: String(title),
      width: 640,
      onOk: () => this._onEditOk(),
      onClose: () => {
        this.popup = this.edit = undefined
      },
    })
  }

  _onEditOk(): void {
    const bookmark = this.edit!.getConfig()
    if (!bookmark.name || !bookmark.extent) {
      new Message({ message: String(this.nls['warning']) })
      return
    }
    if (this.popupState === 'ADD') this.bookmarks.push(bookmark)
    else this.bookmarks.splice(this.editIndex!, 1, bookmark)
    this.displayBookmarks()
    this.popup!.close()
    this.popupState = ''
    this.editIndex = null
  }
}
