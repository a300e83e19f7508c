/*
 * Lets the user check several fields of a layer, optionally limited to those that a second layer
 * has as well. A change of either layer rebuilds the list through `#updateOptions`, which also
 * clears the checks.
 */
import type Column from '../../../layers/Field'
import type { FieldKind } from '../../../layers/fieldKinds'
import analysis from '../../../nls/analysis'
import CheckboxListField from './CheckboxListField'
import { getColumns } from './ColumnField'
import type LayerField from './LayerField'

interface Options {
  isOptional?: boolean
  kinds?: readonly FieldKind[]
  /** Only offers fields that this layer has, too. */
  sharedWith?: LayerField
}

/** Selects some of a layer's fields. */
export default class ColumnsField extends CheckboxListField<Column> {
  constructor(
    label: string,
    private source: LayerField,
    private options: Options = {},
  ) {
    super(label)
    this.isOptional = options.isOptional ?? false
    for (const field of [source, options.sharedWith]) {
      if (field) this.own(field.on('change', () => this.#updateOptions()))
    }
    this.#updateOptions()
  }

  /**
   * Gives undefined rather than an empty list if nothing is checked.
   */
  read(): string[] | undefined {
    const names = this.selected.map(({ name }) => name)
    return names.length ? names : undefined
  }

  #updateOptions(): void {
    const { kinds, sharedWith } = this.options
    const columns = getColumns(this.source, kinds)
    // Names are compared without regard to case. If the source has `POP` and `AREA` and the other
    // layer has `pop`, only `POP` is offered, and `read` gives it in the source's spelling.
    const sharedNames = sharedWith && getColumns(sharedWith, kinds).map(({ name }) => name.toUpperCase())
    const offered = sharedNames
      ? columns.filter(({ name }) => sharedNames.includes(name.toUpperCase()))
      : columns
    this.setChoices(offered, ({ alias }) => alias)
    // The message appears only if both layers are selected; before that, an empty list doesn't
    // mean that they have nothing in common.
    if (!offered.length && this.source.layer && sharedWith?.layer)
      this.inputs.textContent = analysis.analysisTools.form.nothingShared
  }
}
