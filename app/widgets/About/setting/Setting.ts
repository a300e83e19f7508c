import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import RichTextEditor from 'toolkit/RichTextEditor'
import { escapeHTML } from 'toolkit/template'
import untouched from '../config.json'
import ChooseImage from './ChooseImage'

interface Config extends Record<string, unknown> {
  about?: { aboutContent?: string }
}

const commands = [
  ...['bold', 'italic', 'underline', 'foreColor', 'hiliteColor', '|'],
  ...['justifyLeft', 'justifyCenter', 'justifyRight', 'justifyFull', '|'],
  ...['insertOrderedList', 'insertUnorderedList', 'indent', 'outdent', '|'],
  ...['createLink', 'unlink', 'pasteFromWord', '|', 'undo', 'redo', '|'],
  ...['chooseImage', '||', 'fontName', 'fontSize', 'formatBlock'],
]

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-about-setting'

  declare config: Config
  _defaultContent = untouched.about.aboutContent
  editor?: RichTextEditor
  chooseImage?: ChooseImage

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
    const options = {
      commands,
      plugins: { chooseImage: (editor: RichTextEditor) => (this.chooseImage = new ChooseImage(editor)) },
      texts: kestoNls['richText'],
      label: String(this.nls['label']),
    }
    this.editor = this.own(new RichTextEditor(options, this.attached('editor')))
    Object.assign(this.editor.domNode.style, { width: '100%', height: '100%' })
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
