import type Column from '../../../layers/Field'
import kindOf, { type FieldKind } from '../../../layers/fieldKinds'
import analysis from '../../../nls/analysis'
import Field, { createOptions, createSelect } from './Field'
import type LayerField from './LayerField'

const texts = analysis.analysisTools.form

interface Options {
  /** The label for selecting no field. Without it, a field is required. */
  emptyLabel?: string
  kinds?: readonly FieldKind[]
}

/** Selects one of the fields of the layer in `source`. By default, only numeric ones are offered. */
export default class ColumnField extends Field<string> {
  #select = this.connectInput(createSelect())

  constructor(
    label: string,
    private source: LayerField,
    private options: Options = {},
  ) {
    super(label)
    this.isOptional = options.emptyLabel !== undefined
    this.inputs.append(this.#select)
    this.own(source.on('change', () => this.#updateOptions()))
    this.#updateOptions()
  }

  /** Makes a selection required or optional, and relabels the empty option accordingly. */
  setRequired(isRequired: boolean): void {
    if (this.isOptional !== isRequired) return
    this.isOptional = !isRequired
    this.#updateOptions()
  }

  get value(): string {
    return this.#select.value
  }

  read(): string | undefined {
    return this.value || undefined
  }

  protected override getProblem(): string {
    return this.value || this.isOptional ? '' : texts.fieldMissing
  }

  #updateOptions(): void {
    const { emptyLabel = '', kinds } = this.options
    const columns = getColumns(this.source, kinds)
    const { value } = this
    this.#select.replaceChildren(
      ...createOptions([
        ['', this.isOptional ? emptyLabel : texts.chooseField],
        ...columns.map(({ name, alias }) => [name, alias] as const),
      ]),
    )
    const defaultName = columns.length === 1 && !this.isOptional ? columns[0]!.name : ''
    this.#select.value = columns.some(({ name }) => name === value) ? value : defaultName
  }
}

export function getColumns({ layer }: LayerField, kinds: readonly FieldKind[] = ['number']): Column[] {
  return layer?.fields.filter(({ type }) => kinds.includes(kindOf(type))) ?? []
}
