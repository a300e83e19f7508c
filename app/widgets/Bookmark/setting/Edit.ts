import type Extent from 'corvane/geometry/Extent'
import type { MapOptions } from 'kesto/AppConfig'
import type { SettingOptions } from 'kesto/BaseWidgetSetting'
import ExtentChooser from 'kesto/controls/ExtentChooser'
import ImageChooser from 'kesto/controls/ImageChooser'
import EntryEditor from 'kesto/EntryEditor'
import { processUrlInWidgetConfig } from 'kesto/utils/manifest'
import type ValidationTextBox from 'toolkit/ValidationTextBox'
import type { Bookmark } from '../bookmarks'
import type texts from './nls/strings.json'

interface EditOptions extends SettingOptions {
  portalUrl?: string
  itemId?: string
  mapOptions?: MapOptions
}

/** Edits a bookmark: its name, its thumbnail, and its view on a small map. */
export default class Edit extends EntryEditor<typeof texts> {
  static override baseClass = 'kesto-Bookmark-Edit'
  static override templateString = `
    <div>
      <div class="line">
        <span class="name" title="\${nls.title}">*\${nls.title}</span>
        <div data-attach-point="displayName"></div>
      </div>
      <div class="line">
        <span class="name">\${nls.thumbnail}</span>
        <div data-attach-point="imageChooserBase"></div>
        <span>&nbsp;&nbsp;&nbsp;&nbsp;(\${nls.thumbnailHint})</span>
      </div>
      <div class="extent" data-attach-point="extentChooserNode"></div>
    </div>`

  declare portalUrl?: string
  declare itemId?: string
  declare mapOptions?: MapOptions
  displayName: ValidationTextBox
  imageChooser: ImageChooser
  extentChooser?: ExtentChooser
  #bookmark: Bookmark = { name: '' }
  /** The extent that the map showed first. */
  #initialExtent?: Extent

  constructor(options: EditOptions) {
    super(options)
    const label = this.nls.title
    this.displayName = this.textBox('displayName', 'title', {
      required: true,
      trim: true,
      placeholder: label,
      invalidMessage: this.nls.errorNameNull,
    })
    this.listen(this.displayName.inputNode, 'input', () => this._checkRequiredField())
    this.imageChooser = this.own(
      new ImageChooser(
        {
          class: 'img-chooser',
          cropImage: true,
          showSelfImg: true,
          defaultSelfSrc: this.urlOf('images/thumbnail_default.png'),
          goldenWidth: 100,
          goldenHeight: 60,
          label: this.nls.thumbnailHint,
        },
        this.attached('imageChooserBase'),
      ),
    )
  }

  override startup(): void {
    super.startup()
    this._checkRequiredField()
    this.displayName.focus()
  }

  override setConfig(bookmark: Bookmark): void {
    this.#bookmark = bookmark
    const { displayName, thumbnail, extent } = bookmark
    if (displayName) this.displayName.value = displayName
    if (thumbnail) this.imageChooser.setDefaultSelfSrc(this.urlOf(thumbnail))
    const { portalUrl, itemId, mapOptions } = this
    const initExtent = extent && { ...extent, spatialReference: extent.spatialReference ?? { wkid: 4326 } }
    this.extentChooser = this.own(
      new ExtentChooser(
        { portalUrl, itemId, initExtent, lods: mapOptions?.lods },
        this.attached('extentChooserNode'),
      ),
    )
    this.extentChooser.on('map-load', ({ extent: mapExtent }) => {
      this.#initialExtent = mapExtent
    })
  }

  override getConfig(): Bookmark {
    const { imageChooser } = this
    const { thumbnail = '', isInWebmap = false } = this.#bookmark
    const name = this.displayName.value
    // If the user hasn't selected another image, keep the URL as it was stored.
    const hasNewImage = imageChooser.imageData !== imageChooser.defaultSelfSrc
    return {
      ...this.#bookmark,
      displayName: name,
      name,
      extent: this.getEditedExtent(),
      thumbnail: hasNewImage ? imageChooser.imageData : thumbnail,
      isInWebmap,
    }
  }

  /**
   * Keeps the extent if the user hasn't moved the map. The map shows more than the extent, which would otherwise grow
   * each time the bookmark is edited.
   */
  private getEditedExtent(): Bookmark['extent'] {
    const extent = this.extentChooser?.getExtent()?.toJson()
    const isMoved = JSON.stringify(extent) !== JSON.stringify(this.#initialExtent?.toJson())
    return extent && !isMoved ? (this.#bookmark.extent ?? extent) : extent
  }

  _checkRequiredField(): void {
    this.allowOk(!!this.displayName.value)
  }

  private urlOf(file: string): string {
    return processUrlInWidgetConfig(file, this.folderUrl)
  }
}
