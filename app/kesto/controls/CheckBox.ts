/*
 * Shows a box that a click, the space bar, or a click on its label toggles. User input and calls
 * from the program both end in `change`, which updates the box and then tells `onChange`, unless
 * the box is disabled or the call is silent. Whether the box is enabled is separate from its value
 * and has its own event, `status-change`.
 */
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import { escapeHTML, type Markup } from 'toolkit/template'
import { getRandomString } from '../utils/texts'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/checkBox.css'

export interface CheckBoxOptions extends WidgetOptions {
  checked?: boolean
  /** False: disabled. */
  status?: boolean
  /** Plain text beside the box. */
  text?: string
  /** HTML to show instead of `text`; it is sanitized. */
  label?: Markup
  onChange?: ((checked: boolean) => void) | null
}

const template =
  '<div><div class="checkbox kesto-float-leading" role="checkbox" aria-checked="false" tabindex="0" data-attach-point="boxNode"></div></div>'

/** A check box with an optional label. */
export default class CheckBox extends Control<{ 'status-change': boolean }> {
  declaredClass = 'kesto.controls.CheckBox'
  checked: boolean
  status: boolean
  onChange: ((checked: boolean) => void) | null
  boxNode = this.attached('boxNode')
  labelNode?: HTMLElement

  constructor(options: CheckBoxOptions = {}, node?: HTMLElement | string | null) {
    super({ template, baseClass: 'kesto-checkbox' }, node)
    applyWidgetOptions(this, options)
    // The initial state is set directly, so neither `onChange` nor `status-change` is triggered by
    // creating the box.
    this.checked = options.checked ?? false
    this.status = options.status ?? true
    this.onChange = options.onChange ?? null
    // `label` wins over `text`, which is escaped, so tags in it appear as they are.
    const label = options.label ?? escapeHTML(options.text)
    if (label) this.addLabel(label)
    this.listen(this.boxNode, 'click', () => this.toggle())
    this.listen(this.boxNode, 'keydown', (event) => {
      if (event.key !== ' ') return
      // Otherwise the space bar would also scroll the page.
      event.preventDefault()
      // Click the box, so that listeners on its parents get a click event, too.
      this.boxNode.click()
    })
    // The template is an enabled, empty box, so only other states need an update.
    if (this.checked) this.updateCheckedState()
    if (!this.status) this.updateDisabledState()
  }

  check(): void {
    this.change(true)
  }

  uncheck(isSilent = false): void {
    this.change(false, isSilent)
  }

  setValue(value: unknown): void {
    // Only `true` itself checks the box; 1 or the string "true" unchecks it.
    this.change(value === true)
  }

  getValue(): boolean {
    return this.checked
  }

  setStatus(value: unknown): void {
    // Unlike `setValue`, this accepts any truthy value.
    const status = !!value
    if (status === this.status) return
    this.status = status
    this.updateDisabledState()
    this.emit('status-change', status)
  }

  getStatus(): boolean {
    return this.status
  }

  /** Called even if the new state is the same as before. */
  onStateChange(): void {
    this.onChange?.(this.checked)
  }

  private toggle(): void {
    if (this.checked) this.uncheck()
    else this.check()
  }

  private change(checked: boolean, isSilent = false): void {
    // A disabled box also ignores `check`, `uncheck`, and `setValue`, so enable it before changing
    // its value.
    if (!this.status) return
    this.checked = checked
    // Comes before the callback, which may then read the new state from the page.
    this.updateCheckedState()
    if (!isSilent) this.onStateChange()
  }

  private addLabel(markup: Markup): void {
    // The box refers to its label by ID, so the ID must differ for each box on the page.
    const id = `label_${getRandomString()}`
    const label = showMarkup(make('div', 'label kesto-float-leading', { id }), markup)
    this.boxNode.setAttribute('aria-labelledby', label.id)
    this.listen(label, 'click', (event) => {
      // A link in the label doesn't toggle the box.
      if (!(event.target as Element).closest('a[href]')) this.toggle()
    })
    // The label is beside the box, not in it, so a click on it doesn't reach the listener of the
    // box and toggles only once.
    this.domNode.append(label)
    this.labelNode = label
  }

  private updateCheckedState(): void {
    this.boxNode.classList.toggle('checked', this.checked)
    this.boxNode.setAttribute('aria-checked', String(this.checked))
  }

  private updateDisabledState(): void {
    this.domNode.classList.toggle('kesto-state-disabled', !this.status)
    this.boxNode.setAttribute('aria-disabled', String(!this.status))
    // A disabled box can't be reached with the Tab key.
    this.boxNode.tabIndex = this.status ? 0 : -1
  }
}
