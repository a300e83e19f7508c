import Control from 'toolkit/Control'
import jsapi from '../../nls/jsapi'

export const texts = jsapi.widgets.attributeInspector

/**
 * One value of a feature, changed in the way that suits its field. Its elements tell by the page's own "input" and
 * "change" that something is entered.
 */
export default abstract class FieldEditor extends Control {
  /** What the label names, and the focus goes to. */
  abstract readonly inputNode: HTMLElement
  /** Whether "change" also comes while the user is still at it: a date's year, digit by digit. */
  readonly changesOften: boolean = false

  /** In the field's own type; null for none. */
  abstract getValue(): unknown

  /** Shows a value and tells nobody; false for one that has no place here. */
  abstract show(value: unknown): boolean

  /** Shows nothing in the place of a value that there is. */
  blank(): void {
    this.show(null)
  }

  /** What is wrong with what was entered, in words. */
  getProblem(): string {
    return ''
  }

  focus(): void {
    this.inputNode.focus()
  }
}
