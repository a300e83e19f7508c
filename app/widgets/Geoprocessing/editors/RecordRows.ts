import kindOf from 'corvane/layers/fieldKinds'
import jsapi from 'corvane/nls/jsapi'
import type { FieldJSON } from 'corvane/tasks/FeatureSet'
import Control from 'toolkit/Control'
import dayText from 'toolkit/dayText'
import make from 'toolkit/make'

type Attributes = Record<string, unknown>

const inputTypes: Record<string, string> = { number: 'number', date: 'date', string: 'text' }
const texts = jsapi.widgets.attributeInspector

/** The fields that somebody can fill in. */
export function fieldsToFill(fields: FieldJSON[] = []): FieldJSON[] {
  return fields.filter(({ type }) => kindOf(type) in inputTypes)
}

/** Records to fill in by hand, or with what was copied from a spreadsheet. There is always an empty row to go on with. */
export default class RecordRows extends Control {
  #body: HTMLTableSectionElement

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
    for (const record of [...records, {}]) this.#addRow(record)
    this.listen(this.#body, 'input', ({ target }) => {
      complain(target as HTMLInputElement, '')
      this.#keepEmptyRow()
    })
    this.listen(this.#body, 'paste', (event) => this.#paste(event))
  }

  /** Those that hold anything. */
  get records(): Attributes[] {
    return [...this.#body.rows].flatMap((row) => {
      const values = inputsIn(row).map((input, index) => read(input, this.fields[index]!))
      if (values.every((value) => value === null)) return []
      return [Object.fromEntries(values.map((value, index) => [this.fields[index]!.name, value]))]
    })
  }

  /** What the browser can't read would be missing in a record. */
  insist(): void {
    const wrong = inputsIn(this.#body).find(({ validity }) => !validity.valid)
    if (!wrong) return
    wrong.focus()
    throw new Error(wrong.validationMessage)
  }

  #addRow(record: Attributes): HTMLTableRowElement {
    const row = this.#body.insertRow()
    for (const { name, alias, type } of this.fields) {
      const kind = kindOf(type)
      const input = make('input', 'kesto-input', { type: inputTypes[kind], ariaLabel: alias || name })
      if (kind === 'number') input.step = 'any'
      const value = record[name]
      if (value != null) input.value = kind === 'date' ? dayText(new Date(Number(value))) : String(value)
      row.insertCell().append(input)
    }
    return row
  }

  #keepEmptyRow(): void {
    const last = this.#body.rows[this.#body.rows.length - 1]!
    if (inputsIn(last).some(({ value, validity }) => value || !validity.valid)) this.#addRow({})
  }

  #paste(event: ClipboardEvent): void {
    const text = event.clipboardData?.getData('text/plain').replace(/\r?\n$/, '') ?? ''
    if (!/[\t\n]/.test(text)) return
    event.preventDefault()
    const cell = (event.target as Element).closest('td')!
    const from = (cell.parentElement as HTMLTableRowElement).sectionRowIndex
    for (const [down, line] of text.split(/\r?\n/).entries()) {
      const inputs = inputsIn(this.#body.rows[from + down] ?? this.#addRow({}))
      for (const [across, value] of line.split('\t').entries()) {
        const input = inputs[cell.cellIndex + across]
        if (input) fill(input, value.trim())
      }
    }
    this.#keepEmptyRow()
  }
}

function inputsIn(rows: HTMLElement): HTMLInputElement[] {
  return [...rows.querySelectorAll('input')]
}

/** A number with commas, or a day as people write it, is nothing to the browser. */
function fill(input: HTMLInputElement, value: string): void {
  input.value = value
  const problem = input.type === 'date' ? texts.NLS_validationDate : texts.NLS_validationFlt
  complain(input, value && !input.value ? `${value}: ${problem}` : '')
}

function complain(input: HTMLInputElement, problem: string): void {
  input.setCustomValidity(problem)
  input.ariaInvalid = problem ? 'true' : null
}

function read({ value }: HTMLInputElement, { type }: FieldJSON): unknown {
  if (!value) return null
  const kind = kindOf(type)
  if (kind === 'date') return new Date(`${value}T00:00`).getTime()
  return kind === 'number' ? Number(value) : value
}
