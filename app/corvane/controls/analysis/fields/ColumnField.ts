import type Column from '../../../layers/Field'
import kindOf, { type FieldKind } from '../../../layers/fieldKinds'
import analysis from '../../../nls/analysis'
import Field, { optionsOf, select } from './Field'
import type LayerField from './LayerField'

const texts = analysis.analysisTools.form

interface Options {
  /** The label for selecting no field. Without it, a field is required. */
  nothing?: string
  kinds?: readonly FieldKind[]
}

/** Selects one of the fields of the layer in `source`. By default, only numeric ones are offered. */
export default class ColumnField extends Field<string> {
  #select = this.labelled(select())

  constructor(
    label: string,
    private source: LayerField,
    private options: Options = {},
  ) {
    super(label)
    this.isOptional = options.nothing !== undefined
    this.inputs.append(this.#select)
    this.own(source.on('change', () => this.#list()))
    this.#list()
  }

  /** Makes a selection required or optional, and relabels the empty option accordingly. */
  need(isNeeded: boolean): void {
    if (this.isOptional !== isNeeded) return
    this.isOptional = !isNeeded
    this.#list()
  }

  get value(): string {
    return this.#select.value
  }

  read(): string | undefined {
    return this.value || undefined
  }

  protected override problem(): string {
    return this.value || this.isOptional ? '' : texts.fieldMissing
  }

  #list(): void {
    const { nothing = '', kinds } = this.options
    const columns = columnsOf(this.source, kinds)
    const { value } = this
    this.#select.replaceChildren(
      ...optionsOf([
        ['', this.isOptional ? nothing : texts.chooseField],
        ...columns.map(({ name, alias }) => [name, alias] as const),
      ]),
    )
    const only = columns.length === 1 && !this.isOptional ? columns[0]!.name : ''
    this.#select.value = columns.some(({ name }) => name === value) ? value : only
  }
}

export function columnsOf({ layer }: LayerField, kinds: readonly FieldKind[] = ['number']): Column[] {
  return layer?.fields.filter(({ type }) => kinds.includes(kindOf(type))) ?? []
}
