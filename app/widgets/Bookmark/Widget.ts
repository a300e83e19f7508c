import Extent from 'corvane/geometry/Extent'
import SpatialReference from 'corvane/SpatialReference'
import TileLayoutContainer from 'kesto/controls/TileLayoutContainer'
import { processUrlInWidgetConfig } from 'kesto/utils/manifest'
import setAriaDisabled from 'kesto/utils/setAriaDisabled'
import { listen } from 'toolkit/Handle'
import { stripHTML } from 'toolkit/html'
import UnloadGuard from 'toolkit/UnloadGuard'
import {
  adaptToMap,
  type Bookmark,
  bookmarksOf,
  isSame,
  listKey,
  numberDuplicates,
  readBookmarks,
  storeBookmarks,
} from './bookmarks'
import ImageNode from './ImageNode'
import preview from './preview'
import Tour, { type TourConfig } from './Tour'

interface Config extends TourConfig {
  bookmarks2D?: Bookmark[]
  bookmarks3D?: Bookmark[]
}

const noText = '\u00a0'

/** Saved views of the map: those of the web map or the configuration, and the user's own. */
export default class Widget extends Tour {
  static override baseClass = 'kesto-widget-bookmark'

  declare config: Config
  bookmarkList!: TileLayoutContainer
  _canDelete = false

  bookmarkName = this.attached<HTMLInputElement>('bookmarkName')
  btnAdd = this.attached<HTMLButtonElement>('btnAdd')
  btnDelete = this.attached<HTMLButtonElement>('btnDelete')
  errorNode = this.attached('errorNode')
  /** Makes the browser ask before it closes the page if bookmarks couldn't be stored. */
  #unloadGuard = this.own(new UnloadGuard())

  override startup(): void {
    super.startup()
    this.bookmarkList = this.own(
      new TileLayoutContainer(
        { strategy: 'fixWidth', itemSize: { width: 100, height: 92 }, hmargin: 15, vmargin: 5 },
        this.attached('bookmarkListNode'),
      ),
    )
    this.bookmarkList.startup()
    this.listen(this.btnAdd, 'click', ({ detail }) => {
      // Treat a double click as a single one, because the name is empty by the second click.
      if (detail < 2) this._onAddBtnClicked()
    })
    this.listen(this.btnDelete, 'click', () => this._onDeleteBtnClicked())
    this.listen(this.bookmarkName, 'keydown', (event) => {
      if (event.key === 'Enter' && !event.isComposing) this._onAddBtnClicked()
    })
    // Another page of this browser has changed the bookmarks.
    this.listen(window, 'storage', (event) => {
      const { key } = event as StorageEvent
      if (this.state === 'closed' || (key !== null && key !== this._getKeysKey())) return
      this.#loadBookmarks()
      this.displayBookmarks()
    })
  }

  override onOpen(): void {
    this.#loadBookmarks()
    this.displayBookmarks()
  }

  override onClose(): void {
    super.onClose()
    this.#unloadGuard.remove()
    this.bookmarks = []
    this.currentIndex = -1
  }

  /** Bookmarks in the browser's storage take precedence over those of the configuration and the web map. */
  #loadBookmarks(): void {
    if (this.#unloadGuard.isActive) return
    const current = this.bookmarks[this.currentIndex]
    const { bookmarks2D = [], bookmarks3D = [] } = this.config
    this.bookmarks = this._getLocalCache()
    if (!this.bookmarks.length)
      this.bookmarks = structuredClone(this.is3D ? bookmarks3D : adaptToMap(this.map, bookmarks2D))
    if (!this.bookmarks.length) this._readBookmarksInWebmap()
    this.currentIndex = current ? this.bookmarks.findIndex((bookmark) => isSame(bookmark, current)) : -1
  }

  override onMinimize(): void {
    this.resize()
  }

  override onMaximize(): void {
    this.resize()
  }

  override resize(): void {
    this.bookmarkList?.resize()
  }

  // The list

  displayBookmarks(): void {
    this._processDuplicateName(this.bookmarks)
    this.bookmarkList.empty()
    const nodes = this.bookmarks.map((bookmark) => this._createBookMarkNode(bookmark))
    this.bookmarkList.addItems(nodes)
    // Show which bookmark the Delete button applies to.
    nodes[this.currentIndex]?.highLight()
    this._switchDeleteBtn()
    this._switchPlayBtn()
    this.resize()
  }

  _readBookmarksInWebmap(): void {
    this.bookmarks.push(...bookmarksOf(this.map))
  }

  _processDuplicateName(bookmarks: Bookmark[]): void {
    numberDuplicates(bookmarks)
  }

  _getKeysKey(): string {
    return listKey(this.name, this.is3D)
  }

  _getLocalCache(): Bookmark[] {
    return readBookmarks(this._getKeysKey())
  }

  _saveAllToLocalCache(): void {
    try {
      storeBookmarks(this._getKeysKey(), this.bookmarks)
      this.#unloadGuard.remove()
    } catch (error) {
      console.error('The bookmarks could not be stored.', error)
      this.#unloadGuard.setActive()
      const isFull = error instanceof DOMException && error.name === 'QuotaExceededError'
      this.showError(isFull ? this.nls.errorFull : this.nls.errorNotKept)
    }
  }

  _createBookMarkNode(bookmark: Bookmark): ImageNode {
    const { thumbnail, displayName = '' } = bookmark
    const node = new ImageNode({
      img: thumbnail && processUrlInWidgetConfig(thumbnail, this.folderUrl),
      fallbackImg: `${this.folderUrl}images/thumbnail_default.png`,
      label: displayName,
      tiles: thumbnail || this.is3D ? [] : preview(this.map, bookmark, { width: 100, height: 62 }),
    })
    node.own(listen(node.domNode, 'click', () => this._onBookmarkClick(bookmark)))
    return node
  }

  _switchDeleteBtn(): void {
    const current = this.bookmarks[this.currentIndex]
    this._canDelete = !!current && !current.isInWebmap
    setAriaDisabled(this.btnDelete, !this._canDelete)
  }

  private showError(text: unknown): void {
    this.errorNode.textContent = text ? stripHTML(String(text)) : noText
  }

  // Adding and deleting

  _onAddBtnClicked(): void {
    if (!this.bookmarkName.value.trim()) {
      this.showError(this.nls.errorNameNull)
      this.bookmarkName.focus()
      return
    }
    this.showError('')
    this.#loadBookmarks()
    this._createBookmark()
    this._processDuplicateName(this.bookmarks)
    this._saveAllToLocalCache()
    this.bookmarkName.value = ''
    // Select the new bookmark. The map shows it, and if its name was mistyped, Delete doesn't remove another one.
    this.currentIndex = this.bookmarks.length - 1
    this.displayBookmarks()
    ;(this.bookmarkList.items.at(-1) as ImageNode).domNode.scrollIntoView({ block: 'nearest' })
  }

  _createBookmark(): void {
    const name = this.bookmarkName.value
    if (this.is3D) {
      const { x, y, z, heading, tilt } = this.scene.getCamera(new SpatialReference(4326))
      this.bookmarks.push({ name, displayName: name, camera: [x, y, z, heading, tilt] })
    } else this.bookmarks.push({ name, displayName: name, extent: this.map.visibleExtent.toJson() })
  }

  _onDeleteBtnClicked(): void {
    if (!this._canDelete) return
    this.#loadBookmarks()
    if (this.currentIndex >= 0) {
      this.bookmarks.splice(this.currentIndex, 1)
      this._saveAllToLocalCache()
    }
    this.currentIndex = -1
    this.displayBookmarks()
  }

  // Opening bookmarks

  _onBookmarkClick(bookmark: Bookmark): void {
    this.currentIndex = this.bookmarks.indexOf(bookmark)
    this._switchDeleteBtn()
    if (this.is3D) this._setCamera(bookmark)
    else if (bookmark.extent) {
      const { spatialReference = { wkid: 4326 } } = bookmark.extent
      // Show the whole extent, because the map may have another aspect ratio than when the bookmark was saved.
      void this.map.setExtent(new Extent({ ...bookmark.extent, spatialReference }), true)
    }
  }

  protected override selectBookmark(index: number): void {
    this.currentIndex = index
    ;(this.bookmarkList.items[index] as ImageNode).highLight()
    this._switchDeleteBtn()
  }
}
