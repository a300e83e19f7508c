import { domainOf, typeOf } from 'rules/fields/codeName'
import Control from 'toolkit/Control'
import type Graphic from '../../graphic'
import type { Attributes } from '../../graphic'
import Domain from '../../layers/Domain'
import FieldRow, { type Draft } from './FieldRow'
import { type FieldInfo, type LayerInfo, trackingFieldsOf } from './layerInfos'
import type { Conditions } from './makeEditor'

/** Values by field, before and after the user has changed them. */
export interface Entered {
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
    this.leave()
    if (layerInfo !== this.#layerInfo) this.#begin(layerInfo)
    this.#feature = feature
    this.#canUpdate = canUpdate
    const { typeIdField } = layerInfo
    const type = typeIdField ? this.#draftsOf(feature).get(typeIdField) : undefined
    this.#typeId = type ? type.value : typeIdField && feature.attributes[typeIdField]
    for (const info of this.#shown) this.#rowOf(info).show(...this.#valueOf(info))
    // The rows now contain the drafts.
    this.#draftsOf(feature).clear()
  }

  refresh(): void {
    for (const row of this.#rows) row.refresh(this.#feature!.attributes[row.info.fieldName] ?? null)
    this.#followType()
  }

  /** Call this before another feature is shown: reports valid input, and keeps the rest as drafts. */
  leave(): void {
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
  keep(feature: Graphic, fieldName: string, draft: Draft): void {
    const row = this.#rows.find(({ info }) => info.fieldName === fieldName)
    if (feature !== this.#feature) this.#draftsOf(feature).set(fieldName, draft)
    else row?.refuse(feature.attributes[fieldName] ?? null, draft)
  }

  /** The invalid input for the current feature, with the reasons. */
  get problem(): string {
    const drafts = this.#rows.flatMap(({ draft, info }) => (draft && !draft.isRefused ? { draft, info } : []))
    return drafts.map(({ draft, info }) => `${info.label}: ${draft.reason} ${draft.value ?? ''}`).join(' ')
  }

  /** Whether a field has unsaved input, for the current feature or an earlier one. */
  hasDraft(feature: Graphic, fieldName: string): boolean {
    if (feature !== this.#feature) return this.#draftsOf(feature).has(fieldName)
    return this.#rows.some(({ draft, info }) => !!draft && info.fieldName === fieldName)
  }

  get entered(): Entered {
    const entered: Entered = { before: {}, after: {} }
    for (const { info, entered: values } of this.#rows) {
      if (!values) continue
      entered.before[info.fieldName] = values.before
      entered.after[info.fieldName] = values.after
    }
    return entered
  }

  replacedIn(fieldName: string): unknown {
    return this.#rows.find(({ info }) => info.fieldName === fieldName)?.replaced
  }

  forgetDrafts(): void {
    this.#drafts = new WeakMap()
    for (const row of this.#rows) row.show(...this.#valueOf(row.info))
  }

  isValid(): boolean {
    return this.#rows.every((row) => row.isValid())
  }

  /** Shows each error beside its field, and focuses the first. */
  validate(): boolean {
    const wrong = this.#rows.filter((row) => !row.validate())
    wrong[0]?.editor.focus()
    return !wrong.length
  }

  override destroy(): void {
    for (const row of this.#rows) row.destroy()
    super.destroy()
  }

  get #shown(): FieldInfo[] {
    const { hideFields = [], fieldInfos = [], featureLayer } = this.#layerInfo!
    const hidden = new Set([...hideFields, ...trackingFieldsOf(featureLayer)])
    return fieldInfos.filter(({ fieldName }) => !hidden.has(fieldName))
  }

  #begin(layerInfo: LayerInfo): void {
    for (const row of this.#rows.splice(0)) row.destroy()
    this.#layerInfo = layerInfo
    const { types = [] } = layerInfo
    const codedValues = types.map(({ id, name }) => ({ code: id, name }))
    this.#types = types.length ? new Domain({ type: 'codedValue', codedValues }) : null
  }

  /** Offers the choices for the type that is selected now, saved or not. The feature's values don't change. */
  #followType(): void {
    const row = this.#rows.find(({ info }) => this.#isType(info))
    const id = row?.editor.getValue()
    if (!row || id === this.#typeId) return
    this.#typeId = id
    for (const info of this.#shown) {
      const before = this.#find(info)
      const after = this.#rowOf(info)
      if (after !== before) after.show(...this.#valueOf(info))
    }
  }

  #isType({ fieldName }: FieldInfo): boolean {
    return fieldName.toLowerCase() === this.#layerInfo!.typeIdField?.toLowerCase()
  }

  #valueOf({ fieldName }: FieldInfo): [stored: unknown, draft?: Draft] {
    const feature = this.#feature!
    return [feature.attributes[fieldName] ?? null, this.#draftsOf(feature).get(fieldName)]
  }

  #draftsOf(feature: Graphic): Map<string, Draft> {
    let drafts = this.#drafts.get(feature)
    if (!drafts) this.#drafts.set(feature, (drafts = new Map()))
    return drafts
  }

  #find(info: FieldInfo): FieldRow | undefined {
    return this.#rows.find((row) => row.info === info)
  }

  /** The field's row. It is replaced if its editor doesn't suit the current feature. */
  #rowOf(info: FieldInfo): FieldRow {
    const before = this.#find(info)
    const conditions = this.#conditionsOf(info)
    if (before && isSame(before.conditions, conditions)) return before
    const row = new FieldRow(info, conditions)
    row.on('put-back', () => this.#followType())
    row.on('change', ({ value }) => {
      this.#followType()
      this.emit('change', { fieldInfo: info, value })
    })
    if (before) {
      row.placeAt(before.domNode, 'before')
      before.destroy()
      this.#rows.splice(this.#rows.indexOf(before), 1, row)
    } else {
      row.placeAt(this)
      this.#rows.push(row)
    }
    return row
  }

  #conditionsOf(info: FieldInfo): Conditions {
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
    const choice = isFixed ? null : (this.#types ?? domain)
    return {
      domain: this.#isType(info) ? choice : domainOf(field!, typeOf(this.#typeId, types)),
      isReadOnly: !customField && !canEdit,
    }
  }
}

function isSame(one: Conditions, other: Conditions): boolean {
  return (Object.keys(one) as (keyof Conditions)[]).every((key) => one[key] === other[key])
}
