import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import type FeatureLayer from '../../../layers/FeatureLayer'
import analysis from '../../../nls/analysis'
import { getColumns } from './ColumnField'
import ConditionRow from './ConditionRow'
import Field from './Field'
import type LayerField from './LayerField'

const texts = analysis.analysisTools.form

/** Conditions on the records of a layer. */
export default class ConditionsField extends Field<string[]> {
  #rows: ConditionRow[] = []
  #addButton = make('button', 'secondary', { type: 'button', textContent: texts.addCondition })

  constructor(
    label: string,
    private source: LayerField,
    private layers: FeatureLayer[],
    /** Whether conditions can be combined with "or" as well as "and". */
    private allowsOr: boolean,
  ) {
    super(label)
    this.makeGroup()
    this.listen(this.#addButton, 'click', () => this.#addRow().domNode.querySelector('select')?.focus())
    this.own(source.on('change', () => this.#updateRows()))
    this.inputs.append(this.#addButton)
    this.#addRow()
  }

  read(): string[] {
    return this.#rows.map((row) => JSON.stringify(row.read(this.#usedLayers)))
  }

  /** Also sends the layers that the conditions refer to. */
  override getParameters(name: string): Record<string, unknown> {
    return { inputLayers: this.#usedLayers.map((layer) => this.source.serialize(layer)), [name]: this.read() }
  }

  protected override getProblem(): string {
    return this.#rows.every((row) => row.read(this.#usedLayers)) ? '' : texts.conditionMissing
  }

  protected override getInvalidInputs(): Element[] {
    return this.#rows.flatMap((row) => (row.read(this.#usedLayers) ? [] : row.valueNode))
  }

  get #usedLayers(): FeatureLayer[] {
    return [...new Set(this.#rows.flatMap(({ layer }) => layer ?? []))]
  }

  /** Updates the conditions when the user selects another layer, which has other fields. */
  #updateRows(rows = this.#rows): void {
    const otherLayers = this.layers.filter((layer) => layer !== this.source.layer)
    const columns = getColumns(this.source, ['string', 'number', 'date'])
    for (const row of rows) row.setChoices(columns, otherLayers)
  }

  #addRow(): ConditionRow {
    const row = this.own(new ConditionRow(this.allowsOr))
    this.#updateRows([row])
    const removeButton = make('button', 'remove', {
      type: 'button',
      ariaLabel: texts.removeCondition,
      textContent: '×',
    })
    removeButton.addEventListener('click', (event) => isSecondClick(event) || this.#remove(row))
    row.domNode.append(removeButton)
    this.#addButton.before(row.domNode)
    this.#rows.push(row)
    this.#updateRowState()
    return row
  }

  #remove(row: ConditionRow): void {
    this.#rows.splice(this.#rows.indexOf(row), 1)
    row.destroy()
    this.#updateRowState()
    this.#addButton.focus()
    this.reportChange()
  }

  #updateRowState(): void {
    for (const [index, row] of this.#rows.entries()) {
      row.isFirst = index === 0
      row.domNode.querySelector<HTMLElement>('.remove')!.hidden = this.#rows.length === 1
    }
  }
}
