import Control from 'toolkit/Control'
import make from 'toolkit/make'
import { isValidNumber } from '../utils/texts'
import boxFactories, { type Box, type ComparedField, hasValue, type StoredValue } from './boxFactories'
import { isCoded } from './FilterFields'
import type { FilterValue } from './FilterObject'
import { getOperandKind, type OperandKind } from './operators'

type Source = NonNullable<FilterValue['type']>

export interface Comparison extends ComparedField {
  operator: string
  source: Source
}

/** Who enters the value: the author who is building a filter, or the user whom the filter is asking. */
type Purpose = 'building' | 'asking'

/** Which input a comparison gets. The first rule that matches counts. */
type Rule = [
  (comparison: Comparison, operandKind: OperandKind) => boolean,
  input: keyof typeof boxFactories | 'none',
]

const bySource: Rule[] = [
  [({ source }) => source === 'field', 'field'],
  [({ source }) => source === 'unique', 'distinct'],
]
const byKind: Rule[] = [
  [({ field }) => field.shortType === 'string', 'string'],
  [({ field }) => field.shortType === 'number', 'number'],
  [() => true, 'date'],
]
const rules: Record<Purpose, Rule[]> = {
  building: [
    [(_, operandKind) => operandKind === 'blank', 'none'],
    ...bySource,
    [({ field, operator }) => isCoded(field) && /^(string|number)OperatorIs$/.test(operator), 'code'],
    ...byKind,
  ],
  asking: [
    [
      ({ field }, operandKind) => isCoded(field) && field.shortType !== 'date' && operandKind !== 'range',
      'code',
    ],
    ...bySource,
    ...byKind,
  ],
}

/** The inputs after a comparison's operator: none, one, or two for a range. */
export default class ValueInput extends Control<{ change: [] }> {
  #field: Comparison['field']
  #kind: Rule[1]
  #boxes: Box[]

  constructor(comparison: Comparison, purpose: Purpose) {
    super({ baseClass: 'kesto-filter-value' })
    const operandKind = getOperandKind(comparison.operator)
    const kind = rules[purpose].find(([matches]) => matches(comparison, operandKind))![1]
    this.#field = comparison.field
    this.#kind = kind
    const count = kind === 'none' ? 0 : operandKind === 'range' ? 2 : 1
    this.#boxes = Array.from({ length: count }, () =>
      boxFactories[kind as keyof typeof boxFactories](comparison),
    )
    for (const box of this.#boxes) {
      const { control, read } = box
      // Phones add a space after each word, and copied cells end with a tab.
      if (purpose === 'asking' && kind === 'string')
        box.read = () => String(read()).replace(/(?<=\S)\s+$/, '')
      this.own(control).placeAt(this)
      control.on('change', () => this.emit('change'))
    }
    this.domNode.hidden = !count
    this.required = true
    if (count < 2) return
    this.#boxes[0]!.control.domNode.after(make('span', 'and', { textContent: kestoNls.filterBuilder.and }))
    this.listen(this.domNode, 'focusout', ({ relatedTarget }) => {
      // While the focus moves between the two inputs, the user is still changing them.
      if (!this.domNode.contains(relatedTarget as Node | null)) this.sortBounds()
    })
  }

  set required(required: boolean) {
    for (const { control } of this.#boxes) control.required = required
  }

  /** The value as filters store it, but without `type`. */
  getValue(): FilterValue {
    const [value = null, other] = this.#boxes.map((box) => box.read())
    const isValid = !this.#boxes.length || (value !== null && other !== null)
    return other === undefined ? { isValid, value } : { isValid, value1: value, value2: other }
  }

  setValue({ value, value1, value2 }: FilterValue): void {
    const [first, second] = this.#boxes
    first?.write(second ? value1 : value)
    second?.write(value2)
    if (second && isValidNumber(value1)) this.sortBounds()
  }

  /**
   * Copies the value that was entered for another operator if this one needs the same kind: 5 stays 5 when "is" becomes
   * "is at least".
   */
  copyValue(previous: ValueInput): void {
    if (previous.#field !== this.#field || previous.#kind !== this.#kind) return
    for (const [index, box] of this.#boxes.entries()) {
      const value = previous.#boxes[index]?.read()
      if (hasValue(value)) box.write(value)
    }
  }

  /** Whether all inputs are valid. The first one that isn't gets the focus and shows its message. */
  validate(): boolean {
    const invalidBox = this.#boxes.find(({ control }) => !control.reportValidity())
    invalidBox?.control.focus()
    return !invalidBox
  }

  private sortBounds(): void {
    const [first, second] = this.#boxes as [Box, Box]
    const [from, to] = [first.read(), second.read()]
    if (from === null || to === null || rank(from) <= rank(to)) return
    first.write(to)
    second.write(from)
  }
}

function rank(value: StoredValue): number {
  return typeof value === 'number' ? value : Date.parse(String(value))
}
