import type Column from '../../../layers/Field'
import type { FieldKind } from '../../../layers/fieldKinds'
import ChecksField from './ChecksField'
import { columnsOf } from './ColumnField'
import type LayerField from './LayerField'

/** Some of a layer's fields. */
export default class ColumnsField extends ChecksField<Column> {
  constructor(
    label: string,
    private source: LayerField,
    private options: { isOptional?: boolean; kinds?: readonly FieldKind[] } = {},
  ) {
    super(label)
    this.isOptional = options.isOptional ?? false
    this.own(source.on('change', () => this.#list()))
    this.#list()
  }

  read(): string[] | undefined {
    const names = this.chosen.map(({ name }) => name)
    return names.length ? names : undefined
  }

  #list(): void {
    this.offer(columnsOf(this.source, this.options.kinds), ({ alias }) => alias)
  }
}
