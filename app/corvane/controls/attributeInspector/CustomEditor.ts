import Control from 'toolkit/Control'
import FieldEditor from './FieldEditor'

/** How to access the value of a supplied control: it has either the property or the two methods. */
interface Valued {
  value?: unknown
  getValue?(): unknown
  setValue?(value: unknown): void
}

/** A control or element that the caller supplied. It isn't destroyed with the table. */
export default class CustomEditor extends FieldEditor {
  inputNode: HTMLElement
  #field: Valued
  #isShowing = false

  constructor(field: Control | HTMLElement) {
    super()
    const element = field instanceof Control ? field.domNode : field
    this.#field = field as Valued
    this.inputNode = element.matches('input, select, textarea')
      ? element
      : (element.querySelector<HTMLElement>('input, select, textarea') ?? element)
    this.domNode.prepend(element)
    if (field instanceof Control) this.own(field.on('change', () => this.#isShowing || this.#tell()))
  }

  getValue(): unknown {
    return (this.#field.getValue ? this.#field.getValue() : this.#field.value) ?? null
  }

  show(value: unknown): boolean {
    this.#isShowing = true
    if (this.#field.setValue) this.#field.setValue(value ?? undefined)
    else this.#field.value = value ?? ''
    this.#isShowing = false
    return true
  }

  #tell(): void {
    for (const type of ['input', 'change']) this.domNode.dispatchEvent(new Event(type))
  }

  override destroy(): void {
    this.domNode.replaceChildren()
    super.destroy()
  }
}
