import { domainOf, fieldOf, typeOf } from 'rules/fields/getCodedValueName'
import Control from 'toolkit/Control'
import type Graphic from '../../graphic'
import type { Attributes } from '../../graphic'
import Domain from '../../layers/Domain'
import FieldRow, { type Draft } from './FieldRow'
import { type FieldInfo, type LayerInfo, trackingFieldsOf } from './layerInfos'
import type { EditorOptions } from './makeEditor'

/** Values by field, before and after the user has changed them. */
export interface EnteredValues {
  before: Attributes
  after: Attributes
}

const template = '<table class="atiTable"><tbody data-attach-point="containerNode"></tbody></table>'

/** The attributes of a feature, with a row for each field. Unsaved input is kept separately for each feature. */
export default class AttributeTable extends Control<{ change: { fieldInfo: FieldInfo; value: unknown } }> {
  #rows: FieldRow[] = []
  #layerInfo: LayerInfo | undefined
  #feature: Graphic | undefined
  #canUpdate = false
  #typeId: unknown
  /** The layer's feature types to select from. */
  #types: Domain | null = null
  #drafts = new WeakMap<Graphic, Map<string, Draft>>()

  constructor() {
    super({ template })
  }

  show(feature: Graphic, layerInfo: LayerInfo, canUpdate: boolean): void {
    this.leaveFeature()
    if (layerInfo !== this.#layerInfo) this.#setLayer(layerInfo)
    this.#feature = feature
    this.#canUpdate = canUpdate
    const { typeIdField } = layerInfo
    const typeDraft = typeIdField ? this.#draftsOf(feature).get(typeIdField) : undefined
    this.#typeId = typeDraft ? typeDraft.value : typeIdField && feature.attributes[typeIdField]
    for (const info of this.#visibleFields) this.#getRow(info).show(...this.#getValueAndDraft(info))
    // The rows now contain the drafts.
    this.#draftsOf(feature).clear()
  }

  refresh(): void {
    for (const row of this.#rows) row.refresh(this.#feature!.attributes[row.info.fieldName] ?? null)
    this.#updateForType()
  }

  /** Call this before another feature is shown: reports valid input, and keeps the rest as drafts. */
  leaveFeature(): void {
    this.commit()
    if (!this.#feature) return
    const drafts = this.#draftsOf(this.#feature)
    drafts.clear()
    for (const { draft, info } of this.#rows) if (draft) drafts.set(info.fieldName, draft)
  }

  commit(): void {
    for (const row of [...this.#rows]) row.commit()
  }

  /** Keeps a value that the service rejected as a draft, even if another feature is shown by now. */
  keepRejectedValue(feature: Graphic, fieldName: string, draft: Draft): void {
    const row = this.#rows.find(({ info }) => info.fieldName === fieldName)
    if (feature !== this.#feature) this.#draftsOf(feature).set(fieldName, draft)
    else row?.showRejected(feature.attributes[fieldName] ?? null, draft)
  }

  /** The invalid input for the current feature, with the reasons. */
  get invalidInput(): string {
    const drafts = this.#rows.flatMap(({ draft, info }) =>
      draft && !draft.isRejected ? { draft, info } : [],
    )
    return drafts.map(({ draft, info }) => `${info.label}: ${draft.reason} ${draft.value ?? ''}`).join(' ')
  }

  /** Whether a field has unsaved input, for the current feature or an earlier one. */
  hasDraft(feature: Graphic, fieldName: string): boolean {
    if (feature !== this.#feature) return this.#draftsOf(feature).has(fieldName)
    return this.#rows.some(({ draft, info }) => !!draft && info.fieldName === fieldName)
  }

  get enteredValues(): EnteredValues {
    const entered: EnteredValues = { before: {}, after: {} }
    for (const { info, enteredValues: values } of this.#rows) {
      if (!values) continue
      entered.before[info.fieldName] = values.before
      entered.after[info.fieldName] = values.after
    }
    return entered
  }

  getReplacedValue(fieldName: string): unknown {
    return this.#rows.find(({ info }) => info.fieldName === fieldName)?.replacedValue
  }

  discardDrafts(): void {
    this.#drafts = new WeakMap()
    for (const row of this.#rows) row.show(...this.#getValueAndDraft(row.info))
  }

  isValid(): boolean {
    return this.#rows.every((row) => row.isValid())
  }

  /** Shows each error beside its field, and focuses the first. */
  validate(): boolean {
    const invalidRows = this.#rows.filter((row) => !row.validate())
    invalidRows[0]?.editor.focus()
    return !invalidRows.length
  }

  override destroy(): void {
    for (const row of this.#rows) row.destroy()
    super.destroy()
  }

  get #visibleFields(): FieldInfo[] {
    const { hideFields = [], fieldInfos = [], featureLayer } = this.#layerInfo!
    const hidden = new Set([...hideFields, ...trackingFieldsOf(featureLayer)])
    return fieldInfos.filter(({ fieldName }) => !hidden.has(fieldName))
  }

  #setLayer(layerInfo: LayerInfo): void {
    for (const row of this.#rows.splice(0)) row.destroy()
    this.#layerInfo = layerInfo
    const { types = [] } = layerInfo
    const codedValues = types.map(({ id, name }) => ({ code: id, name }))
    this.#types = types.length ? new Domain({ type: 'codedValue', codedValues }) : null
  }

  /** Offers the choices for the type that is selected now, saved or not. The feature's values don't change. */
  #updateForType(): void {
    const row = this.#rows.find(({ info }) => this.#isType(info))
    const id = row?.editor.getValue()
    if (!row || id === this.#typeId) return
    this.#typeId = id
    for (const info of this.#visibleFields) {
      const before = this.#findRow(info)
      const after = this.#getRow(info)
      if (after !== before) after.show(...this.#getValueAndDraft(info))
    }
  }

  #isType({ fieldName }: FieldInfo): boolean {
    const { featureLayer, typeIdField } = this.#layerInfo!
    return !!typeIdField && fieldOf(featureLayer.fields, typeIdField)?.name === fieldName
  }

  #getValueAndDraft({ fieldName }: FieldInfo): [stored: unknown, draft?: Draft] {
    const feature = this.#feature!
    return [feature.attributes[fieldName] ?? null, this.#draftsOf(feature).get(fieldName)]
  }

  #draftsOf(feature: Graphic): Map<string, Draft> {
    let drafts = this.#drafts.get(feature)
    if (!drafts) this.#drafts.set(feature, (drafts = new Map()))
    return drafts
  }

  #findRow(info: FieldInfo): FieldRow | undefined {
    return this.#rows.find((row) => row.info === info)
  }

  /** The field's row. It is replaced if its editor doesn't suit the current feature. */
  #getRow(info: FieldInfo): FieldRow {
    const currentRow = this.#findRow(info)
    const editorOptions = this.#getEditorOptions(info)
    if (currentRow && isSame(currentRow.editorOptions, editorOptions)) return currentRow
    const row = new FieldRow(info, editorOptions)
    row.on('reset', () => this.#updateForType())
    row.on('change', ({ value }) => {
      this.#updateForType()
      this.emit('change', { fieldInfo: info, value })
    })
    if (currentRow) {
      row.placeAt(currentRow.domNode, 'before')
      currentRow.destroy()
      this.#rows.splice(this.#rows.indexOf(currentRow), 1, row)
    } else {
      row.placeAt(this)
      this.#rows.push(row)
    }
    return row
  }

  #getEditorOptions(info: FieldInfo): EditorOptions {
    const { field, customField, isEditable } = info
    const { types, isEditable: isLayerEditable } = this.#layerInfo!
    const { domain, editable, type } = field!
    // If only one type is possible, the field isn't a list.
    const isFixed = domain?.type === 'range' && domain.minValue === domain.maxValue
    const canEdit =
      isLayerEditable !== false &&
      isEditable !== false &&
      editable &&
      !/(OID|GlobalID)$/.test(type) &&
      this.#canUpdate
    const typeDomain = isFixed ? null : (this.#types ?? domain)
    return {
      domain: this.#isType(info) ? typeDomain : domainOf(field!, typeOf(this.#typeId, types)),
      isReadOnly: !customField && !canEdit,
    }
  }
}

function isSame(a: EditorOptions, b: EditorOptions): boolean {
  return (Object.keys(a) as (keyof EditorOptions)[]).every((key) => a[key] === b[key])
}
