import BaseWidget from 'kesto/BaseWidget'
import fitImages from 'kesto/utils/fitImages'
import replaceMapPlaceholders from 'kesto/utils/replaceMapPlaceholders'
import { sanitizePage } from 'toolkit/html'
import showMarkup from 'toolkit/showMarkup'
import type texts from './nls/strings.json'

interface Config extends Record<string, unknown> {
  about?: { aboutContent?: string }
}

/** Shows a page of content that the application's author wrote. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-about'

  declare config: Config
  _hasContent: string | false | null = null
  private customContentNode = this.attached('customContentNode')

  override postCreate(): void {
    super.postCreate()
    this._hasContent = this.config.about?.aboutContent || false
    if (!this._hasContent) return
    showMarkup(this.customContentNode, this._hasContent, sanitizePage)
    replaceMapPlaceholders(this.customContentNode, this.map?.itemInfo?.item)
  }

  override startup(): void {
    super.startup()
    this.resize()
  }

  override resize(): void {
    this._resizeContentImg()
  }

  _resizeContentImg(): void {
    if (this._hasContent) fitImages(this.customContentNode)
  }
}
