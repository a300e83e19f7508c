import PageEditor from 'kesto/controls/PageEditor'
import SettingForm from 'kesto/SettingForm'
import { escapeHTML } from 'toolkit/template'
import defaultConfig from '../config.json'
import type texts from './nls/strings.json'

interface Config extends Record<string, unknown> {
  about?: { aboutContent?: string }
}

export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-about-setting'

  _defaultContent = defaultConfig.about.aboutContent
  editor = this.initEditor()

  initEditor(): PageEditor {
    const editor = this.own(new PageEditor(this.nls.label, this.attached('editor')))
    return this.bound('about.aboutContent', editor, {
      show: (content) => content || this.nls.defaultContent,
    })
  }

  protected override complete(config: Config): Config {
    const aboutContent = config.about?.aboutContent
    if (aboutContent !== this._defaultContent) return config
    return { about: { aboutContent: aboutContent + this.createVersionLines() } }
  }

  /** As long as the author hasn't changed the default content, it also shows the versions. */
  private createVersionLines(): string {
    const { productVersion: product, kernelVersion: kernel } = this.nls
    return [`${product}${productVersion}`, `${kernel}${pfbVersion}`]
      .map((line) => `<div style="text-align: center;">${escapeHTML(line)}</div>`)
      .join('')
  }
}
