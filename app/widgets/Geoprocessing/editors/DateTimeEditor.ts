import DateEditor from 'corvane/controls/attributeInspector/DateEditor'
import BaseEditor, { type EditorArguments } from '../BaseEditor'

/** A day and a time of day, to the second. */
export default class DateTimeEditor extends BaseEditor {
  override editorName = 'DateTimeEditor'
  #box = this.own(new DateEditor(true))

  constructor(given: EditorArguments) {
    super(given, { baseClass: 'kesto-gp-editor-date' })
    this.#box.placeAt(this).inputNode.ariaLabel = this.label
    this.listen(this.domNode, 'input', () => (this.#box.inputNode.ariaInvalid = null))
    const { defaultValue } = this.param
    const time = new Date(defaultValue as string | number).getTime()
    if (defaultValue && !Number.isNaN(time)) this.#box.show(Math.floor(time / 1000) * 1000)
  }

  /** Milliseconds since 1970. */
  override getValue(): number | null {
    return this.#box.getValue()
  }

  override insist(): void {
    const problem = this.#box.getProblem()
    this.#box.inputNode.ariaInvalid = String(!!problem)
    if (problem) throw new Error(problem)
  }

  override async getGPValue(): Promise<Date | null> {
    this.insist()
    const time = this.getValue()
    return time === null ? null : new Date(time)
  }
}
