import make from 'toolkit/make'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import type { SelectedItem } from '../getSelectedItems'
import fitsColumn from './fitsColumn'
import type SettingTexts from './SettingTexts'
import selectOption from './selectOption'

const statistics = ['sum', 'avg', 'min', 'max'] as const

interface FieldRowOptions {
  fields: { name: string; alias: string }[]
  nls: SettingTexts
  /** Whether the row is for a statistic of all features. */
  isStatistic: boolean
  /** Whether the author can set a label. */
  hasLabel: boolean
  item?: SelectedItem
}

/** The controls in one row of the table of fields. */
export default class FieldRow {
  readonly selectFields = make('select', 'kesto-input')
  readonly selectTypes = make('select', 'kesto-input')
  readonly labelText?: ValidationTextBox
  #isStatistic: boolean

  constructor({ fields, nls, isStatistic, hasLabel, item }: FieldRowOptions) {
    this.#isStatistic = isStatistic
    this.selectFields.ariaLabel = nls.field
    this.selectTypes.ariaLabel = nls.statistic
    this.selectFields.append(...fields.map(({ name, alias }) => new Option(alias || name, name)))
    this.selectTypes.append(...statistics.map((type) => new Option(nls[type], type)))
    if (item) {
      selectOption(this.selectFields, item.expression)
      if (isStatistic) selectOption(this.selectTypes, item.type)
    }
    if (!hasLabel) return
    this.labelText = new ValidationTextBox({
      label: nls.layerLabel,
      value: item?.label,
      validator: fitsColumn,
      invalidMessage: nls.invalid_string_width,
    })
    let { alias } = this
    this.selectFields.addEventListener('change', () => {
      // Replace the name of the previous field, unless the author has changed it.
      if (this.labelText!.value === alias) this.labelText!.value = this.alias
      alias = this.alias
    })
  }

  /** In the order of the columns. */
  get parts(): HTMLElement[] {
    const { selectFields, labelText, selectTypes } = this
    return [
      selectFields,
      ...(labelText ? [labelText.domNode] : []),
      ...(this.#isStatistic ? [selectTypes] : []),
    ]
  }

  getItem(): SelectedItem {
    return {
      type: this.#isStatistic ? (this.selectTypes.value as SelectedItem['type']) : 'out',
      expression: this.selectFields.value,
      label: this.labelText?.value || this.alias,
    }
  }

  private get alias(): string {
    return this.selectFields.selectedOptions[0]?.text ?? ''
  }
}
