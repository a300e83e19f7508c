import BaseWidget from 'kesto/BaseWidget'
import { sanitizeHTML } from 'toolkit/html'

interface Config extends Record<string, unknown> {
  about?: { aboutContent?: string }
}

/** One page that the application's author wrote. */
export default class Widget extends BaseWidget {
  static override baseClass = 'kesto-widget-about'

  declare config: Config
  _hasContent: string | false | null = null
  private customContentNode = this.attached('customContentNode')

  override postCreate(): void {
    super.postCreate()
    this._hasContent = this.config.about?.aboutContent || false
    if (this._hasContent) this.customContentNode.innerHTML = sanitizeHTML(this._hasContent)
  }

  override startup(): void {
    super.startup()
    this.resize()
  }

  override resize(): void {
    this._resizeContentImg()
  }

  _resizeContentImg(): void {
    if (!this._hasContent) return
    const width = this.customContentNode.clientWidth
    // A panel that isn't shown has no width; pictures keep the one they had.
    if (!width) return
    for (const picture of this.customContentNode.querySelectorAll('img'))
      picture.style.maxWidth = `${Math.max(0, width - 20)}px`
  }
}
