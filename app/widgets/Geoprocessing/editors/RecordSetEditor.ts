import PopupConfig from 'kesto/controls/PopupConfig'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import type { DescribedRecords } from '../GPWidgetConfig'
import fieldsToShow from './fieldsToShow'

/** Sets the columns of a result table. */
export default class RecordSetEditor extends BaseEditor {
  override editorName = 'RecordSetEditor'
  #columns: PopupConfig | null = null

  constructor(given: EditorArguments) {
    super(given, { baseClass: 'kesto-gp-editor-rse' })
    const { defaultValue } = this.param
    if (!defaultValue) {
      this.domNode.textContent = 'table'
      return
    }
    const { fields, output } = defaultValue as DescribedRecords
    this.#columns = this.own(
      new PopupConfig({
        fields: fieldsToShow(fields, output?.fields),
        title: output?.title,
        showTitle: false,
      }),
    ).placeAt(this)
  }

  override getValue(): DescribedRecords {
    return this.#columns
      ? { ...(this.param.defaultValue as DescribedRecords), output: this.#columns.getConfig() }
      : {}
  }
}
