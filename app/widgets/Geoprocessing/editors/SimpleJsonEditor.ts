import lineOfJSONError from 'rules/texts/lineOfJSONError'
import make from 'toolkit/make'
import { fillTemplate } from 'toolkit/template'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import type { RecordSetDescription } from '../GPWidgetConfig'
import RecordRows, { getEditableFields } from './RecordRows'

type RecordSet = RecordSetDescription & { features?: { attributes: Record<string, unknown> }[] }

/** Edits a set of records: in a table if the task describes their fields, otherwise as JSON. */
export default class SimpleJsonEditor extends BaseEditor {
  override editorName = 'SimpleJsonEditor'
  #text = make('textarea', 'kesto-input', { rows: 6, spellcheck: false, dir: 'ltr' })
  #rows?: RecordRows

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-json' })
    const { value } = args
    const { fields, features = [] } = (value ?? {}) as RecordSet
    const editableFields = getEditableFields(fields)
    if (this.context === 'widget' && editableFields.length) {
      const records = features.map(({ attributes }) => attributes)
      this.#rows = this.own(new RecordRows(editableFields, records)).placeAt(this)
      this.#rows.domNode.role = 'group'
      this.#rows.domNode.ariaLabel = this.label
      return
    }
    this.#text.ariaLabel = this.label
    if (value) this.#text.value = typeof value === 'string' ? value : JSON.stringify(value, null, 2)
    this.listen(this.#text, 'input', () => (this.#text.ariaInvalid = null))
    this.domNode.append(this.#text)
  }

  /** Returns the stored value if the text is invalid. */
  override getValue(): unknown {
    try {
      return this.#read()
    } catch {
      return this.param.defaultValue
    }
  }

  override reportValidity(): void {
    this.#rows?.reportValidity()
    try {
      this.#read()
    } catch (error) {
      this.#text.ariaInvalid = 'true'
      const line = lineOfJSONError(this.#text.value)
      throw new Error(fillTemplate(this.nls.invalidRecords ?? '', { line }), { cause: error })
    }
  }

  /** Returns null if there are no records. */
  override async getGPValue(): Promise<unknown> {
    this.reportValidity()
    const value = this.#read() as RecordSet | undefined
    return value?.features?.length === 0 ? null : (value ?? null)
  }

  #read(): unknown {
    if (this.#rows) {
      const features = this.#rows.records.map((attributes) => ({ attributes }))
      return features.length ? { ...(this.param.defaultValue as RecordSet), features } : undefined
    }
    const text = this.#text.value.trim()
    return text ? JSON.parse(text) : undefined
  }
}
