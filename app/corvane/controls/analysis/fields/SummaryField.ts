import make from 'toolkit/make'
import analysis from '../../../nls/analysis'
import { columnsOf } from './ColumnField'
import Field, { select } from './Field'
import type LayerField from './LayerField'

const texts = analysis.analysisTools.form

/** Statistics of a layer's fields, with a row for each, and an empty row for the next. */
export default class SummaryField extends Field<string[]> {
  constructor(
    label: string,
    private source: LayerField,
  ) {
    super(label)
    this.group()
    this.own(source.on('change', () => this.#begin()))
    this.listen(this.inputs, 'change', () => this.#tidy())
    this.#begin()
  }

  read(): string[] | undefined {
    const chosen = this.#rows.flatMap(([name, statistic]) =>
      name.value ? `${name.value} ${statistic.value}` : [],
    )
    return chosen.length ? [...new Set(chosen)] : undefined
  }

  get #rows() {
    return [...this.inputs.children].map(
      (row) => [...row.children] as [name: HTMLSelectElement, statistic: HTMLSelectElement],
    )
  }

  #begin(): void {
    this.inputs.replaceChildren()
    this.isShown = columnsOf(this.source).length > 0
    this.#tidy()
  }

  #tidy(): void {
    const empty = this.#rows.map(([name]) => name).filter(({ value }) => !value)
    // Keep the row that the user has just emptied, because it still has the focus.
    const kept = empty.find((name) => name === document.activeElement) ?? empty.at(-1)
    for (const name of empty) if (name !== kept) name.parentElement!.remove()
    if (!empty.length) this.inputs.append(this.#line())
    for (const [name, statistic] of this.#rows) statistic.disabled = !name.value
  }

  #line(): HTMLElement {
    const columns = columnsOf(this.source).map(({ name, alias }) => [name, alias] as const)
    const row = make('div', 'row')
    row.append(
      select([['', texts.chooseField], ...columns], texts.field),
      select(Object.entries(texts.statistics), texts.statistic),
    )
    return row
  }
}
