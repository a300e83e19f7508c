import Control from 'toolkit/Control'
import jsapi from '../../nls/jsapi'

export const texts = jsapi.widgets.attributeInspector

/** An editor for one value of a feature. It reports input through the DOM events "input" and "change". */
export default abstract class FieldEditor extends Control {
  /** The element that the label belongs to, and that gets the focus. */
  abstract readonly inputNode: HTMLElement
  /** Whether "change" also fires while the user is still typing, such as for each digit of a date's year. */
  readonly changesWhileTyping: boolean = false

  /** The value in the field's type, or null. */
  abstract getValue(): unknown

  /** Shows a value without firing events. Returns false if the editor can't show it. */
  abstract show(value: unknown): boolean

  /** Shows an empty editor for a value that it can't show. */
  blank(): void {
    this.show(null)
  }

  /** The error message for the current input, or an empty string. */
  getProblem(): string {
    return ''
  }

  focus(): void {
    this.inputNode.focus()
  }
}
