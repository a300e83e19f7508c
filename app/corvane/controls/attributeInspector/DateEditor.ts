import toDateInputValue from 'toolkit/toDateInputValue'
import { dateText } from '../../layers/fieldText'
import FieldEditor, { texts } from './FieldEditor'
import getLimitError, { type Limits } from './limits'

const template = `
<div class="atiDateField">
  <input type="date" max="9999-12-31" class="toolkit-input atiField" data-attach-point="day">
  <input type="time" class="toolkit-input atiField" data-attach-point="time">
</div>`

/** A date and, if the field shows one, a time. The value is in milliseconds since 1970. */
export default class DateEditor extends FieldEditor {
  inputNode = this.attached<HTMLInputElement>('day')
  override readonly changesWhileTyping = true
  #time = this.attached<HTMLInputElement>('time')
  /** Whether the user has just cleared the date. The time that is left then doesn't count. */
  #isDateCleared = false

  constructor(
    private hasTime = false,
    private limits: Limits | null = null,
    /** Whether the field stores only days, which are the same in every time zone. */
    private isDateOnly = false,
  ) {
    super({ template })
    this.#time.ariaLabel = texts.NLS_time
    // A hidden time input still preserves the time when the user changes the date.
    this.#time.hidden = !hasTime
    this.listen(this.domNode, 'input', ({ target }) => {
      this.#isDateCleared = target === this.inputNode && !this.inputNode.value
    })
  }

  /** If the user enters a time without a date, it is today's. */
  getValue(): number | null {
    const [day, time] = [this.inputNode.value, this.#time.value]
    if (!day && (!time || !this.hasTime || this.#isDateCleared)) return null
    // At 10:00 UTC, it is the same day from Hawaii to New Zealand.
    if (this.isDateOnly && day && !time) return Date.parse(`${day}T10:00Z`)
    return new Date(`${day || toDateInputValue(new Date())}T${time || '00:00'}`).getTime()
  }

  show(value: unknown): boolean {
    this.#isDateCleared = false
    const isEmpty = value == null || value === ''
    const date = new Date(typeof value === 'string' && /\D/.test(value) ? value : Number(value))
    const isDate = !isEmpty && !Number.isNaN(date.getTime())
    this.inputNode.value = isDate ? toDateInputValue(date) : ''
    this.#time.value = isDate ? formatTime(date) : ''
    return isEmpty || isDate
  }

  override getProblem(): string {
    const isIncomplete = [this.inputNode, this.#time].some(({ validity }) => validity.badInput)
    const value = this.getValue()
    // While the user types 2026, the year is 2, 20, and 202.
    if (isIncomplete || (value !== null && new Date(value).getFullYear() < 1000))
      return texts.NLS_validationDate
    return value === null || !this.limits ? '' : getLimitError(value, this.limits, (limit) => dateText(limit))
  }
}

/** The time in the shortest form that loses nothing. */
function formatTime(date: Date): string {
  const parts = [date.getHours(), date.getMinutes(), date.getSeconds()]
  const [hours, minutes, seconds] = parts.map((part) => String(part).padStart(2, '0'))
  const milliseconds = date.getMilliseconds()
  const fraction = milliseconds
    ? `:${seconds}.${String(milliseconds).padStart(3, '0')}`
    : seconds === '00'
      ? ''
      : `:${seconds}`
  return `${hours}:${minutes}${fraction}`
}
