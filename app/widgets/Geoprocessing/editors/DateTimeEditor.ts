import DateEditor from 'corvane/controls/attributeInspector/DateEditor'
import GPDate from 'corvane/tasks/Date'
import BaseEditor, { type EditorArguments } from '../BaseEditor'

/** Edits a date and time, to the second. */
export default class DateTimeEditor extends BaseEditor {
  override editorName = 'DateTimeEditor'
  #box = this.own(new DateEditor(true))
  /** The default value, until the user changes it. The inputs can't distinguish the hours that a clock shows twice. */
  #unchangedValue: number | null = null

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-date' })
    this.#box.placeAt(this).inputNode.ariaLabel = this.label
    this.listen(this.domNode, 'input', () => {
      this.#box.inputNode.ariaInvalid = null
      this.#unchangedValue = null
    })
    const { defaultValue } = this.param
    const time = defaultValue ? toTimestamp(defaultValue) : Number.NaN
    if (Number.isNaN(time)) return
    this.#unchangedValue = Math.floor(time / 1000) * 1000
    this.#box.show(this.#unchangedValue)
  }

  /** Milliseconds since 1970. */
  override getValue(): number | null {
    return this.#unchangedValue ?? this.#box.getValue()
  }

  override reportValidity(): void {
    const problem = this.#box.getProblem()
    this.#box.inputNode.ariaInvalid = String(!!problem)
    if (problem) throw new Error(problem)
  }

  override async getGPValue(): Promise<Date | null> {
    this.reportValidity()
    const time = this.getValue()
    return time === null ? null : new Date(time)
  }
}

/** Services write a date as a number, as text, or as a record with the text and its format. */
function toTimestamp(value: unknown): number {
  if (typeof value === 'number') return value
  return new GPDate(typeof value === 'string' ? { date: value } : (value as { date: string })).date.getTime()
}
