import FeatureLayer from 'corvane/layers/FeatureLayer'
import CheckBox from 'kesto/controls/CheckBox'
import type FilteringSelect from 'kesto/controls/FilteringSelect'
import { getRandomString } from 'kesto/utils/texts'
import make from 'toolkit/make'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import requireValid from './requireValid'

type WrappedControl = CheckBox | FilteringSelect<string> | ValidationTextBox

/** Wraps a general control, whose value is the parameter's value. */
export default class GeneralEditorWrapperEditor extends BaseEditor {
  declare gEditor: WrappedControl
  #fieldNames = make('datalist')

  constructor(args: EditorArguments & { gEditor: WrappedControl; editorName?: string }) {
    super(args, { baseClass: 'kesto-gp-editor-general' })
    this.editorName = args.editorName ?? 'GeneralEditorWrapperEditor'
    this.own(this.gEditor).placeAt(this)
    if (this.gEditor instanceof CheckBox) this.gEditor.boxNode.ariaLabel = this.label
  }

  override getValue(): string | boolean {
    const { gEditor } = this
    return ('value' in gEditor ? gEditor.value : gEditor.getValue()) ?? ''
  }

  /** Suggests the field names of the selected layer in a text box. */
  override update(layer: unknown): void {
    const { gEditor } = this
    if (!(gEditor instanceof ValidationTextBox && layer instanceof FeatureLayer)) return
    this.#fieldNames.replaceChildren(...layer.fields.map(({ name, alias }) => new Option(alias, name)))
    this.#fieldNames.id ||= `kestoFieldNames${getRandomString()}`
    gEditor.inputNode.setAttribute('list', this.#fieldNames.id)
    this.domNode.append(this.#fieldNames)
  }

  override reportValidity(): void {
    if ('value' in this.gEditor) requireValid(this.gEditor)
  }

  override async getGPValue(): Promise<string | boolean | null> {
    this.reportValidity()
    const value = this.getValue()
    return value === '' ? null : value
  }
}
