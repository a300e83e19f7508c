import kindOf from 'corvane/layers/fieldKinds'
import jsapi from 'corvane/nls/jsapi'
import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import DayBox from 'kesto/controls/DayBox'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import NumberBox from 'toolkit/NumberBox'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import requireValid from './requireValid'

type Attributes = Record<string, unknown>

interface Row {
  boxes: ValidationTextBox[]
  /** The initial texts in the boxes. */
  texts: string[]
  /** The initial record. Values that the user doesn't change are preserved, even those of fields that aren't shown. */
  record?: Attributes
}

const validationTexts = jsapi.widgets.attributeInspector

/** The fields that users can fill in. */
export function getEditableFields(fields: FieldJSON[] = []): FieldJSON[] {
  return fields.filter(({ type }) => ['number', 'date', 'string'].includes(kindOf(type)))
}

/** A table of records. Users type them, or paste them from a spreadsheet. The last row is always empty. */
export default class RecordRows extends Control {
  #body: HTMLTableSectionElement
  #rows: Row[] = []

  constructor(
    private fields: FieldJSON[],
    records: Attributes[],
  ) {
    super({ baseClass: 'kesto-gp-records' })
    const table = make('table')
    const head = table.createTHead().insertRow()
    for (const { name, alias } of fields)
      head.append(make('th', '', { textContent: alias || name, scope: 'col' }))
    this.#body = table.createTBody()
    this.domNode.append(table)
    for (const record of records) this.#addRow(record)
    this.#addRow()
    this.listen(this.#body, 'input', () => this.#ensureEmptyRow())
    this.listen(this.#body, 'paste', (event) => this.#paste(event))
  }

  /** All records that aren't empty. */
  get records(): Attributes[] {
    return this.#rows.flatMap(({ boxes, texts, record }) => {
      const changed = boxes.map((box, index) => !record || box.value !== texts[index])
      if (record && !changed.includes(true)) return [record]
      if (boxes.every((box) => readValue(box) === null)) return []
      const values = this.fields.map(({ name }, index) => [name, readValue(boxes[index]!, record?.[name])])
      return [{ ...record, ...Object.fromEntries(values.filter((_, index) => changed[index])) }]
    })
  }

  /** Throws an error if a value is invalid, because it would be missing from its record. */
  reportValidity(): void {
    const invalidBox = this.#rows.flatMap(({ boxes }) => boxes).find((box) => !box.isValid())
    invalidBox?.focus()
    if (invalidBox) requireValid(invalidBox)
  }

  #addRow(record?: Attributes): Row {
    const row = this.#body.insertRow()
    const boxes = this.fields.map((field) => {
      const box = this.own(makeBox(field)).placeAt(row.insertCell())
      const value = record?.[field.name]
      if (value == null) return box
      if (box instanceof NumberBox) box.setValue(Number(value))
      else if (box instanceof DayBox) box.setValue(new Date(Number(value)))
      else box.value = String(value)
      return box
    })
    const newRow = { boxes, texts: boxes.map(({ value }) => value), record }
    this.#rows.push(newRow)
    return newRow
  }

  #ensureEmptyRow(): void {
    if (this.#rows.at(-1)!.boxes.some((box) => box.value || !box.isValid())) this.#addRow()
  }

  #paste(event: ClipboardEvent): void {
    const text = event.clipboardData?.getData('text/plain').replace(/\r?\n$/, '') ?? ''
    if (!/[\t\n]/.test(text)) return
    event.preventDefault()
    const cell = (event.target as Element).closest('td')!
    const firstRow = (cell.parentElement as HTMLTableRowElement).sectionRowIndex
    for (const [rowOffset, line] of text.split(/\r?\n/).entries()) {
      const { boxes } = this.#rows[firstRow + rowOffset] ?? this.#addRow()
      for (const [columnOffset, value] of line.split('\t').entries()) {
        const box = boxes[cell.cellIndex + columnOffset]
        if (box) pasteValue(box, value.trim())
      }
    }
    this.#ensureEmptyRow()
  }
}

function makeBox({ name, alias, type }: FieldJSON): ValidationTextBox {
  const label = alias || name
  const kind = kindOf(type)
  if (kind === 'number') return new NumberBox({ label, invalidMessage: validationTexts.NLS_validationFlt })
  if (kind === 'string') return new ValidationTextBox({ label })
  const box = new DayBox({ label, invalidMessage: validationTexts.NLS_validationDate })
  box.inputNode.addEventListener('input', () => (box.required = false))
  return box
}

/** Fills in a pasted value. Date inputs accept only ISO dates, so report others as invalid instead of empty. */
function pasteValue(box: ValidationTextBox, value: string): void {
  box.value = value
  if (!(box instanceof DayBox)) return
  box.required = !!value && !box.value
  box.invalidMessage = `${box.required ? `${value}: ` : ''}${validationTexts.NLS_validationDate}`
  box.validate()
}

/** Reads the value of a box. A new date keeps the previous time of day. */
function readValue(box: ValidationTextBox, previous?: unknown): unknown {
  if (box instanceof NumberBox) return box.getValue() ?? null
  if (!(box instanceof DayBox)) return box.value || null
  const day = box.getValue()
  const time = new Date(Number(previous ?? Number.NaN))
  if (day && !Number.isNaN(time.getTime()))
    day.setHours(time.getHours(), time.getMinutes(), time.getSeconds(), time.getMilliseconds())
  return day?.getTime() ?? null
}
