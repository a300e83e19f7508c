import Control from 'toolkit/Control'
import FieldEditor from './FieldEditor'

/** How to access the value of a supplied control: it has either the property or the two methods. */
interface ValueControl {
  value?: unknown
  getValue?(): unknown
  setValue?(value: unknown): void
}

/** A control or element that the caller supplied. It isn't destroyed with the table. */
export default class CustomEditor extends FieldEditor {
  inputNode: HTMLElement
  #control: ValueControl
  #isShowing = false

  constructor(control: Control | HTMLElement) {
    super()
    const element = control instanceof Control ? control.domNode : control
    this.#control = control as ValueControl
    this.inputNode = element.matches('input, select, textarea')
      ? element
      : (element.querySelector<HTMLElement>('input, select, textarea') ?? element)
    this.domNode.prepend(element)
    if (control instanceof Control)
      this.own(control.on('change', () => this.#isShowing || this.#reportChange()))
  }

  getValue(): unknown {
    return (this.#control.getValue ? this.#control.getValue() : this.#control.value) ?? null
  }

  show(value: unknown): boolean {
    this.#isShowing = true
    if (this.#control.setValue) this.#control.setValue(value ?? undefined)
    else this.#control.value = value ?? ''
    this.#isShowing = false
    return true
  }

  #reportChange(): void {
    for (const type of ['input', 'change']) this.domNode.dispatchEvent(new Event(type))
  }

  override destroy(): void {
    this.domNode.replaceChildren()
    super.destroy()
  }
}
