import PopupConfig from 'kesto/controls/PopupConfig'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import type { RecordSetDescription } from '../GPWidgetConfig'
import fieldsToShow from './fieldsToShow'

/** Sets the columns of a result table. */
export default class RecordSetEditor extends BaseEditor {
  override editorName = 'RecordSetEditor'
  #columns: PopupConfig | null = null

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-rse' })
    const { defaultValue } = this.param
    if (!defaultValue) {
      this.domNode.textContent = 'table'
      return
    }
    const { fields, output } = defaultValue as RecordSetDescription
    this.#columns = this.own(
      new PopupConfig({
        fields: fieldsToShow(fields, output?.fields),
        title: output?.title,
        showTitle: false,
      }),
    ).placeAt(this)
  }

  override getValue(): RecordSetDescription {
    return this.#columns
      ? { ...(this.param.defaultValue as RecordSetDescription), output: this.#columns.getConfig() }
      : {}
  }
}
