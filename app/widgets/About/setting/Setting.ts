import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import PageEditor from 'kesto/controls/PageEditor'
import { escapeHTML } from 'toolkit/template'
import untouched from '../config.json'

interface Config extends Record<string, unknown> {
  about?: { aboutContent?: string }
}

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-about-setting'

  declare config: Config
  _defaultContent = untouched.about.aboutContent
  editor?: PageEditor

  override postCreate(): void {
    this.initEditor()
    super.postCreate()
  }

  override startup(): void {
    super.startup()
    this.config.about ??= {}
    this.setConfig(this.config)
  }

  initEditor(): void {
    this.editor = this.own(new PageEditor(String(this.nls['label']), this.attached('editor')))
    this.editor.startup()
  }

  override setConfig(config: Config): void {
    this.config = config
    const about = (config.about ??= {})
    if (about.aboutContent === this._defaultContent) about.aboutContent += this.versionLines()
    this.editor!.value = about.aboutContent || String(this.nls['defaultContent'])
  }

  /** Who leaves the first content as it is still tells which version runs. */
  private versionLines(): string {
    const { productVersion: product, kernelVersion: kernel } = this.nls
    return [`${product}${productVersion}`, `${kernel}${pfbVersion}`]
      .map((line) => `<div style="text-align: center;">${escapeHTML(line)}</div>`)
      .join('')
  }

  override getConfig(): Config {
    Object.assign((this.config.about ??= {}), { aboutContent: this.editor!.value })
    return this.config
  }
}
