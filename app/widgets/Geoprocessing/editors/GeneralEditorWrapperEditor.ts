import CheckBox from 'kesto/controls/CheckBox'
import type FilteringSelect from 'kesto/controls/FilteringSelect'
import type ValidationTextBox from 'toolkit/ValidationTextBox'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import insistOn from './insistOn'

type Wrapped = CheckBox | FilteringSelect<string> | ValidationTextBox

/** One control of the toolkit, whose value is the parameter's. */
export default class GeneralEditorWrapperEditor extends BaseEditor {
  declare gEditor: Wrapped

  constructor(given: EditorArguments & { gEditor: Wrapped; editorName?: string }) {
    super(given, { baseClass: 'kesto-gp-editor-general' })
    this.editorName = given.editorName ?? 'GeneralEditorWrapperEditor'
    this.own(this.gEditor).placeAt(this)
    if (this.gEditor instanceof CheckBox) this.gEditor.boxNode.ariaLabel = this.label
  }

  override getValue(): string | boolean {
    const { gEditor } = this
    return ('value' in gEditor ? gEditor.value : gEditor.getValue()) ?? ''
  }

  override insist(): void {
    if ('value' in this.gEditor) insistOn(this.gEditor)
  }

  override async getGPValue(): Promise<string | boolean | null> {
    this.insist()
    const value = this.getValue()
    return value === '' ? null : value
  }
}
