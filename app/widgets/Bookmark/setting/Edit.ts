import type { MapOptions } from 'kesto/AppConfig'
import type { SettingOptions } from 'kesto/BaseWidgetSetting'
import ExtentChooser from 'kesto/controls/ExtentChooser'
import ImageChooser from 'kesto/controls/ImageChooser'
import EntryEditor from 'kesto/EntryEditor'
import utils from 'kesto/utils'
import type ValidationTextBox from 'toolkit/ValidationTextBox'
import type { Bookmark } from '../bookmarks'

interface EditOptions extends SettingOptions {
  portalUrl?: string
  itemId?: string
  mapOptions?: MapOptions
}

/** One bookmark: its name, its picture, and a map to find its view in. */
export default class Edit extends EntryEditor {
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
  isInWebmap = false
  #thumbnail = ''

  constructor(options: EditOptions) {
    super(options)
    const label = String(this.nls['title'])
    this.displayName = this.textBox('displayName', 'title', {
      ...{ required: true, trim: true, placeholder: label },
      invalidMessage: String(this.nls['errorNameNull']),
    })
    this.listen(this.displayName.inputNode, 'input', () => this._checkRequiredField())
    this.imageChooser = this.own(
      new ImageChooser(
        {
          class: 'img-chooser',
          cropImage: true,
          showSelfImg: true,
          defaultSelfSrc: this.addressOf('images/thumbnail_default.png'),
          goldenWidth: 100,
          goldenHeight: 60,
          label: String(this.nls['thumbnailHint']),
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

  override setConfig({ displayName, thumbnail, extent, isInWebmap }: Bookmark): void {
    if (displayName) this.displayName.value = displayName
    this.#thumbnail = thumbnail ?? ''
    if (thumbnail) this.imageChooser.setDefaultSelfSrc(this.addressOf(thumbnail))
    this.isInWebmap = !!isInWebmap
    const { portalUrl, itemId, mapOptions } = this
    const initExtent = extent && { ...extent, spatialReference: extent.spatialReference ?? { wkid: 4326 } }
    this.extentChooser = this.own(
      new ExtentChooser(
        { portalUrl, itemId, initExtent, lods: mapOptions?.lods },
        this.attached('extentChooserNode'),
      ),
    )
  }

  override getConfig(): Bookmark {
    const { displayName, imageChooser, isInWebmap } = this
    const name = displayName.value
    // A picture that was only shown keeps the address that it was stored under.
    const isChosen = imageChooser.imageData !== imageChooser.defaultSelfSrc
    const thumbnail = isChosen ? imageChooser.imageData : this.#thumbnail
    return {
      displayName: name,
      name,
      extent: this.extentChooser?.getExtent()?.toJson(),
      thumbnail,
      isInWebmap,
    }
  }

  _checkRequiredField(): void {
    this.allowOk(!!this.displayName.value)
  }

  private addressOf(file: string): string {
    return utils.processUrlInWidgetConfig(file, this.folderUrl)
  }
}
