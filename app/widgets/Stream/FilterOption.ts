import CheckBox from 'kesto/controls/CheckBox'
import RadioBtn from 'kesto/controls/RadioBtn'
import Control from 'toolkit/Control'
import { sanitizeHTML, stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'

interface Options {
  /** Markup; it is sanitised. */
  label: string
  /** Where there are others to choose instead; without it the option is a check box. */
  group?: string
  checked?: boolean
}

/** One of the ways to limit a stream, chosen or not. */
export default class FilterOption extends Control<{ change: boolean }> {
  #button: CheckBox | RadioBtn
  #checked: boolean

  constructor({ label, group, checked = false }: Options) {
    super({ baseClass: 'filterOption' })
    this.#checked = checked
    if (group) {
      const text = showMarkup(make('span'), label)
      const button = new RadioBtn({ group, checked, label: stripHTML(label) })
      button.onStateChange = () => this.#changed()
      this.listen(text, 'click', () => button.checked || button.check())
      this.domNode.append(button.domNode, text)
      this.#button = this.own(button)
    } else {
      this.#button = this.own(
        new CheckBox({ label: sanitizeHTML(label), checked, onChange: () => this.#changed() }),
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

  /** A radio button also tells when it stays as it was. */
  #changed(): void {
    const { checked } = this.#button
    if (checked === this.#checked) return
    this.#checked = checked
    this.emit('change', checked)
  }
}
