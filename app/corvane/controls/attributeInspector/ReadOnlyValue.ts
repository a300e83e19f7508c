import showMarkup from 'toolkit/showMarkup'
import FieldEditor from './FieldEditor'

/** A value that the user can read and copy, but not edit. */
export default class ReadOnlyValue extends FieldEditor {
  inputNode = this.domNode
  #value: unknown = null

  constructor(private format: (value: unknown) => string) {
    super({ baseClass: 'atiField atiReadOnly' })
  }

  getValue(): unknown {
    return this.#value
  }

  show(value: unknown): boolean {
    this.#value = value
    showMarkup(this.domNode, this.format(value))
    return true
  }
}
