import Color from 'corvane/Color'
import BaseWidgetSetting from 'kesto/BaseWidgetSetting'
import ColorPicker from 'kesto/controls/ColorPicker'
import PageEditor from 'kesto/controls/PageEditor'
import { stripHTML } from 'toolkit/html'
import confirmation, { type Config } from '../confirmation'
import textColorOn from '../textColorOn'

export default class Setting extends BaseWidgetSetting {
  static override baseClass = 'kesto-widget-splash-setting'

  declare config: Config
  _defaultColor = '#485566'
  editor?: PageEditor
  showOption = this.checkBox('showOption', 'optionText', { class: 'option-text' })
  confirmOption = this.checkBox('confirmOption', 'confirmOption', { class: 'confirm-option' })
  confirmText = this.attached<HTMLInputElement>('confirmText')
  colorPicker = this.own(
    new ColorPicker({ label: String(this.nls['background']) }, this.attached('colorPicker')),
  )
  private choices = {
    yes: this.choice('requireConfirm', true),
    no: this.choice('noRequireConfirm', false),
  }
  #requireConfirm = false

  override postCreate(): void {
    this.listen(this.confirmText, 'blur', () => this._onConfirmTextBlur())
    this.own(this.colorPicker.on('change', () => this.showColor()))
    super.postCreate()
  }

  override startup(): void {
    super.startup()
    this.config.splash ??= {}
    this.initEditor()
    this.setConfig(this.config)
  }

  initEditor(): void {
    this.editor = this.own(new PageEditor(String(this.nls['label']), this.attached('editor')))
    this.editor.startup()
  }

  get requireConfirm(): boolean {
    return this.#requireConfirm
  }

  set requireConfirm(isRequired: boolean) {
    this.#requireConfirm = isRequired
    this.choices[isRequired ? 'yes' : 'no'].check()
    this.attached('confirmContainer').hidden = !isRequired
    this.showOption.domNode.hidden = isRequired
  }

  override setConfig(config: Config): void {
    this.config = config
    const { splash = {} } = config
    this.editor!.value = splash.splashContent || String(this.nls['defaultContent'])
    this.requireConfirm = !!splash.requireConfirm
    this.showOption.setValue(splash.showOption)
    this.confirmOption.setValue(splash.confirmEverytime)
    this.confirmText.value = stripHTML(splash.confirmText || this.nls['defaultConfirmText'])
    const background = new Color(splash.backgroundColor || this._defaultColor)
    this.colorPicker.setColor(background)
    this.colorPicker.picker.setColor(background.toHex(), true)
    this.showColor()
  }

  /** The text is written as it will be read. */
  private showColor(): void {
    const background = this.colorPicker.getColor().toHex()
    Object.assign(this.editor!.area.style, { background, color: textColorOn(background) })
  }

  _onConfirmTextBlur(): void {
    this.confirmText.value = stripHTML(this.confirmText.value)
  }

  override getConfig(): Config {
    // The author sees the page again, also after having confirmed it.
    confirmation.renew()
    const { requireConfirm } = this
    this.config.splash = {
      ...this.config.splash,
      splashContent: this.editor!.value,
      requireConfirm,
      confirmText: requireConfirm ? stripHTML(this.confirmText.value) : '',
      showOption: this.showOption.getValue(),
      confirmEverytime: this.confirmOption.getValue(),
      backgroundColor: this.colorPicker.getColor().toHex(),
    }
    return this.config
  }

  private choice(text: string, isRequired: boolean) {
    return this.radioButton(`${text}Splash`, text, 'confirm', () => (this.requireConfirm = isRequired))
  }
}
