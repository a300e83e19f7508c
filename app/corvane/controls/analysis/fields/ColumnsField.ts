import type Column from '../../../layers/Field'
import type { FieldKind } from '../../../layers/fieldKinds'
import analysis from '../../../nls/analysis'
import ChecksField from './ChecksField'
import { columnsOf } from './ColumnField'
import type LayerField from './LayerField'

interface Options {
  isOptional?: boolean
  kinds?: readonly FieldKind[]
  /** Only offers fields that this layer has, too. */
  sharedWith?: LayerField
}

/** Selects some of a layer's fields. */
export default class ColumnsField extends ChecksField<Column> {
  constructor(
    label: string,
    private source: LayerField,
    private options: Options = {},
  ) {
    super(label)
    this.isOptional = options.isOptional ?? false
    for (const field of [source, options.sharedWith]) {
      if (field) this.own(field.on('change', () => this.#list()))
    }
    this.#list()
  }

  read(): string[] | undefined {
    const names = this.chosen.map(({ name }) => name)
    return names.length ? names : undefined
  }

  #list(): void {
    const { kinds, sharedWith } = this.options
    const columns = columnsOf(this.source, kinds)
    const others = sharedWith && columnsOf(sharedWith, kinds).map(({ name }) => name.toUpperCase())
    const offered = others ? columns.filter(({ name }) => others.includes(name.toUpperCase())) : columns
    this.offer(offered, ({ alias }) => alias)
    if (!offered.length && this.source.layer && sharedWith?.layer)
      this.inputs.textContent = analysis.analysisTools.form.nothingShared
  }
}
