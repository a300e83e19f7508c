import make from 'toolkit/make'
import analysis from '../../../nls/analysis'
import { getColumns } from './ColumnField'
import Field, { createSelect } from './Field'
import type LayerField from './LayerField'

const texts = analysis.analysisTools.form

/** Statistics of a layer's fields, with a row for each, and an empty row for the next. */
export default class SummaryField extends Field<string[]> {
  constructor(
    label: string,
    private source: LayerField,
  ) {
    super(label)
    this.makeGroup()
    this.own(source.on('change', () => this.#reset()))
    this.listen(this.inputs, 'change', () => this.#updateRows())
    this.#reset()
  }

  read(): string[] | undefined {
    const statistics = this.#rows.flatMap(([fieldSelect, statisticSelect]) =>
      fieldSelect.value ? `${fieldSelect.value} ${statisticSelect.value}` : [],
    )
    return statistics.length ? [...new Set(statistics)] : undefined
  }

  get #rows() {
    return [...this.inputs.children].map(
      (row) => [...row.children] as [fieldSelect: HTMLSelectElement, statisticSelect: HTMLSelectElement],
    )
  }

  #reset(): void {
    this.inputs.replaceChildren()
    this.isShown = getColumns(this.source).length > 0
    this.#updateRows()
  }

  #updateRows(): void {
    const emptySelects = this.#rows.map(([fieldSelect]) => fieldSelect).filter(({ value }) => !value)
    // Keep the row that the user has just emptied, because it still has the focus.
    const kept =
      emptySelects.find((fieldSelect) => fieldSelect === document.activeElement) ?? emptySelects.at(-1)
    for (const fieldSelect of emptySelects) if (fieldSelect !== kept) fieldSelect.parentElement!.remove()
    if (!emptySelects.length) this.inputs.append(this.#createRow())
    for (const [fieldSelect, statisticSelect] of this.#rows) statisticSelect.disabled = !fieldSelect.value
  }

  #createRow(): HTMLElement {
    const columns = getColumns(this.source).map(({ name, alias }) => [name, alias] as const)
    const row = make('div', 'row')
    row.append(
      createSelect([['', texts.chooseField], ...columns], texts.field),
      createSelect(Object.entries(texts.statistics), texts.statistic),
    )
    return row
  }
}
