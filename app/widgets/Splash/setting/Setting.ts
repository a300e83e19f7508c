import Color from 'corvane/Color'
import ColorPicker from 'kesto/controls/ColorPicker'
import PageEditor from 'kesto/controls/PageEditor'
import SettingForm from 'kesto/SettingForm'
import textColorOn from 'kesto/utils/textColorOn'
import { stripHTML } from 'toolkit/html'
import confirmation, { type Config } from '../confirmation'
import type texts from './nls/strings.json'

export default class Setting extends SettingForm<Config, typeof texts> {
  static override baseClass = 'kesto-widget-splash-setting'

  _defaultColor = '#485566'
  editor = this.initEditor()
  showOption = this.bound(
    'splash.showOption',
    this.checkBox('showOption', 'optionText', { class: 'option-text' }),
  )
  confirmOption = this.bound(
    'splash.confirmEverytime',
    this.checkBox('confirmOption', 'confirmOption', { class: 'confirm-option' }),
  )
  confirmText = this.bound('splash.confirmText', this.attached<HTMLInputElement>('confirmText'), {
    show: (text) => stripHTML(text || this.nls.defaultConfirmText),
    store: (text) => (this.requireConfirm ? stripHTML(text) : ''),
  })
  colorPicker = this.own(new ColorPicker({ label: this.nls.background }, this.attached('colorPicker')))
  private choices = {
    yes: this.createChoice('requireConfirm', true),
    no: this.createChoice('noRequireConfirm', false),
  }
  #requireConfirm = false

  override postCreate(): void {
    this.listen(this.confirmText, 'blur', () => this._onConfirmTextBlur())
    this.own(this.colorPicker.on('change', () => this.showColor()))
    this.bound('splash.requireConfirm', {
      getValue: () => this.requireConfirm,
      setValue: (isRequired: unknown) => (this.requireConfirm = !!isRequired),
    })
    const background = {
      getValue: () => this.colorPicker.getColor().toHex(),
      setValue: (color: string) => this.setColor(new Color(color)),
    }
    this.bound('splash.backgroundColor', background, { show: (color) => color || this._defaultColor })
    super.postCreate()
  }

  initEditor(): PageEditor {
    const editor = this.own(new PageEditor(this.nls.label, this.attached('editor')))
    return this.bound('splash.splashContent', editor, {
      show: (content) => content || this.nls.defaultContent,
    })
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

  override getConfig(): Config | false {
    // Show the page to the author again, even if it was confirmed before.
    confirmation.reset()
    return super.getConfig()
  }

  _onConfirmTextBlur(): void {
    this.confirmText.value = stripHTML(this.confirmText.value)
  }

  private setColor(color: Color): void {
    this.colorPicker.setColor(color)
    this.colorPicker.picker.setColor(color.toHex(), true)
    this.showColor()
  }

  /** Shows the text in the editor with the page's colors. */
  private showColor(): void {
    const background = this.colorPicker.getColor().toHex()
    Object.assign(this.editor.area.style, { background, color: textColorOn(background) })
  }

  private createChoice(text: keyof typeof texts, isRequired: boolean) {
    return this.radioButton(`${text}Splash`, text, 'confirm', () => (this.requireConfirm = isRequired))
  }
}
