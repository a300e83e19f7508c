import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import type FeatureLayer from '../../../layers/FeatureLayer'
import analysis from '../../../nls/analysis'
import layerText from '../layerText'
import { columnsOf } from './ColumnField'
import ConditionRow from './ConditionRow'
import Field from './Field'
import type LayerField from './LayerField'

const texts = analysis.analysisTools.form

/** Conditions on the records of a layer. */
export default class ConditionsField extends Field<string[]> {
  #rows: ConditionRow[] = []
  #add = make('button', 'secondary', { type: 'button', textContent: texts.addCondition })

  constructor(
    label: string,
    private source: LayerField,
    private layers: FeatureLayer[],
    /** Whether conditions can be combined with "or" as well as "and". */
    private takesEither: boolean,
  ) {
    super(label)
    this.group()
    this.listen(this.#add, 'click', () => this.#addRow().domNode.querySelector('select')?.focus())
    this.own(source.on('change', () => this.#offer()))
    this.inputs.append(this.#add)
    this.#addRow()
  }

  read(): string[] {
    return this.#rows.map((row) => JSON.stringify(row.read(this.#named)))
  }

  /** Also sends the layers that the conditions refer to. */
  override parameters(name: string): Record<string, unknown> {
    return { inputLayers: this.#named.map((layer) => layerText(layer)), [name]: this.read() }
  }

  protected override problem(): string {
    return this.#rows.every((row) => row.read(this.#named)) ? '' : texts.conditionMissing
  }

  protected override wrongInputs(): Element[] {
    return this.#rows.flatMap((row) => (row.read(this.#named) ? [] : row.valueNode))
  }

  get #named(): FeatureLayer[] {
    return [...new Set(this.#rows.flatMap(({ layer }) => layer ?? []))]
  }

  /** Updates the conditions when the user selects another layer, which has other fields. */
  #offer(rows = this.#rows): void {
    const others = this.layers.filter((layer) => layer !== this.source.layer)
    const columns = columnsOf(this.source, ['string', 'number', 'date'])
    for (const row of rows) row.offer(columns, others)
  }

  #addRow(): ConditionRow {
    const row = this.own(new ConditionRow(this.takesEither))
    this.#offer([row])
    const remove = make('button', 'remove', {
      type: 'button',
      ariaLabel: texts.removeCondition,
      textContent: '×',
    })
    remove.addEventListener('click', (event) => isSecondClick(event) || this.#remove(row))
    row.domNode.append(remove)
    this.#add.before(row.domNode)
    this.#rows.push(row)
    this.#number()
    return row
  }

  #remove(row: ConditionRow): void {
    this.#rows.splice(this.#rows.indexOf(row), 1)
    row.destroy()
    this.#number()
    this.#add.focus()
    this.changed()
  }

  #number(): void {
    for (const [index, row] of this.#rows.entries()) {
      row.isFirst = index === 0
      row.domNode.querySelector<HTMLElement>('.remove')!.hidden = this.#rows.length === 1
    }
  }
}
