import CheckBox from 'kesto/controls/CheckBox'
import RadioBtn from 'kesto/controls/RadioBtn'
import Control from 'toolkit/Control'
import { sanitizeHTML, stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'

interface Options {
  /** HTML, which is sanitized. */
  label: string
  /** The group of a radio button. Without a group, the option is a check box. */
  group?: string
  checked?: boolean
}

/** A radio button or check box for one way to filter a stream. */
export default class FilterOption extends Control<{ change: boolean }> {
  #button: CheckBox | RadioBtn
  #checked: boolean

  constructor({ label, group, checked = false }: Options) {
    super({ baseClass: 'filterOption' })
    this.#checked = checked
    if (group) {
      const text = showMarkup(make('span'), label)
      const button = new RadioBtn({ group, checked, label: stripHTML(label) })
      button.onStateChange = () => this.#handleChange()
      this.listen(text, 'click', () => button.checked || button.check())
      this.domNode.append(button.domNode, text)
      this.#button = this.own(button)
    } else {
      this.#button = this.own(
        new CheckBox({ label: sanitizeHTML(label), checked, onChange: () => this.#handleChange() }),
      )
      this.domNode.append(this.#button.domNode)
    }
  }

  get checked(): boolean {
    return this.#checked
  }

  uncheck(): void {
    this.#button.uncheck(false)
  }

  /** Radio buttons also report when nothing has changed. */
  #handleChange(): void {
    const { checked } = this.#button
    if (checked === this.#checked) return
    this.#checked = checked
    this.emit('change', checked)
  }
}
