import '../css/AttributeInspector.css'
import Control from 'toolkit/Control'
import type Graphic from '../graphic'
import { substitute } from '../lang'
import type FeatureEditResult from '../layers/FeatureEditResult'
import FeatureLayer from '../layers/FeatureLayer'
import showMapNotice from '../map/showMapNotice'
import jsapi from '../nls/jsapi'
import AttributeTable, { type EnteredValues } from './attributeInspector/AttributeTable'
import { texts } from './attributeInspector/FieldEditor'
import { addDefaults, type FieldInfo, type LayerInfo, stringOptions } from './attributeInspector/layerInfos'
import PendingSaves, { type RollbackInfo } from './attributeInspector/PendingSaves'
import AttachmentEditor from './editing/AttachmentEditor'
import { isAwaitedByUser } from './editing/saving/unattended'

export type { FieldInfo, LayerInfo, RollbackInfo }

export interface AttributeInspectorOptions {
  layerInfos?: LayerInfo[]
  /** The only layer, if there are no `layerInfos`. */
  featureLayer?: FeatureLayer
  hideNavButtons?: boolean
  _hideNavButtons?: boolean
  /** Ignored, but callers pass it. Dates are always shown in the page's own calendar. */
  datePackage?: unknown
}

export interface AttributeInspectorEvents {
  'attribute-change': { feature: Graphic; fieldName: string; fieldValue: unknown }
  next: { feature: Graphic }
  delete: { feature: Graphic }
}

const template = `
<div class="corvaneAttributeInspector">
  <div class="atiLayerName" data-attach-point="layerName"></div>
  <div class="atiAttributes" data-attach-point="attributeTable"></div>
  <div class="atiEditorTrackingInfo" data-attach-point="editorTrackingInfoDiv" hidden></div>
  <div data-attach-point="attachments"></div>
  <div class="atiButtons" data-attach-point="editButtons">
    <div class="atiNavigation" data-attach-point="navButtons">
      <button type="button" class="atiButton" title="\${NLS_previous}" aria-label="\${NLS_previous}" data-attach-point="previousButton">
        <span class="corvaneIcon back"></span>
      </button>
      <span role="status" data-attach-point="navMessage"></span>
      <button type="button" class="atiButton" title="\${NLS_next}" aria-label="\${NLS_next}" data-attach-point="nextButton">
        <span class="corvaneIcon forth"></span>
      </button>
    </div>
  </div>
</div>`

const deleteTemplate = '<button type="button" class="atiButton atiDeleteButton">${NLS_deleteFeature}</button>'

/**
 * Shows the attributes of one feature at a time for reading and editing: one of the selected features in its layers, or
 * one passed to `showFeature`. It only fires events for changes and for the Delete button; the owner saves them.
 */
export default class AttributeInspector extends Control<AttributeInspectorEvents> {
  static readonly STRING_FIELD_OPTION_TEXTBOX = stringOptions.textBox
  static readonly STRING_FIELD_OPTION_TEXTAREA = stringOptions.textArea
  static readonly STRING_FIELD_OPTION_RICHTEXT = stringOptions.richText

  onAttributeChange = this.hook<[feature: Graphic, fieldName: string, fieldValue: unknown]>(
    'attribute-change',
    'feature',
    'fieldName',
    'fieldValue',
  )
  onNext = this.hook<[feature: Graphic]>('next', 'feature')
  onDelete = this.hook<[feature: Graphic]>('delete', 'feature')

  /** Other code adds its buttons next to this one. */
  deleteBtn: Control
  attachmentEditor: AttachmentEditor
  _layerInfos: LayerInfo[]
  _selection: Graphic[] = []
  _featureIdx = 0
  _currentFeature: Graphic | null = null
  _currentLInfo: LayerInfo | null = null
  _canUpdate = false
  _canDelete = false
  /** Whether users without the right to update can fill in a new feature. False once a new feature has been shown. */
  _createOnlyFirstTime = true

  #hideNavButtons: boolean
  #table = this.own(new AttributeTable())
  #layers = new WeakMap<Graphic, FeatureLayer | null>()
  #selectedByLayer = new Map<LayerInfo, Graphic[]>()
  /** The last reported value of each field. The owner may not have written it to the feature. */
  #reportedValues = new Map<string, unknown>()
  #pendingSaves = new PendingSaves()

  constructor(options: AttributeInspectorOptions = {}, node?: HTMLElement | string | null) {
    super({ template, texts }, node)
    const { featureLayer, layerInfos = featureLayer ? [{ featureLayer }] : [] } = options
    if (!featureLayer && !options.layerInfos)
      console.error('corvane.AttributeInspector: please provide correct parameter in the constructor')
    this.#hideNavButtons = !!(options.hideNavButtons || options._hideNavButtons)
    this._layerInfos = layerInfos.filter((info) => !info.disableAttributeUpdate)
    this.#table.placeAt(this.attached('attributeTable'))
    this.own(this.#table.on('change', ({ fieldInfo, value }) => this.onFieldValueChange(fieldInfo, value)))
    this.attachmentEditor = this.own(new AttachmentEditor({}, this.attached('attachments')))

    this.deleteBtn = this.own(new Control({ template: deleteTemplate, texts }))
    this.deleteBtn.placeAt(this.attached('editButtons'), 'first')
    this.listen(this.deleteBtn.domNode, 'click', () => {
      if (this._currentFeature) this.onDelete(this._currentFeature)
    })
    this.listen(this.attached('previousButton'), 'click', () => this.previous())
    this.listen(this.attached('nextButton'), 'click', () => this.next())

    this.#update()
    // A layer that never loads doesn't hold up the others.
    for (const info of this._layerInfos) {
      if (info.featureLayer.loaded) this.#addLayer(info)
      else this.own(info.featureLayer.once('load', () => this.#addLayer(info)))
    }
  }

  get _numFeatures(): number {
    return this._selection.length
  }

  /**
   * The owner sets this in "attribute-change" for the save that follows, separately for each save. If the service
   * rejects it, the value and the reason are shown beside the field.
   */
  get _rollbackInfo(): RollbackInfo | null {
    return this.#pendingSaves.last
  }

  set _rollbackInfo(info: RollbackInfo | null) {
    const feature = this._currentFeature
    if (!info || !feature) return
    this.#pendingSaves.add({
      ...info,
      feature,
      value: info.field && this.#reportedValues.get(info.field.name),
    })
  }

  /** Pass the layer for a feature that isn't in it yet. */
  showFeature(feature: Graphic, featureLayer?: FeatureLayer | null): void {
    this.commit()
    this.#layers.set(feature, featureLayer ?? getFeatureLayer(feature))
    this.#setFeatures(this._selection.includes(feature) ? this._selection : [feature], feature)
  }

  /** Continues with the first feature after the last. */
  next(): void {
    this.#pageBy(1)
  }

  previous(): void {
    this.#pageBy(-1)
  }

  refresh(): void {
    this.#reportedValues.clear()
    if (!this._currentLInfo) return
    this.#table.refresh()
    this.#showEditSummary()
  }

  /** Reports what the user has entered in a field that still has the focus. */
  commit(): void {
    this.#table.commit()
  }

  /** Call this before the fields disappear: shows invalid input in a notice on the map, so that no text is lost. */
  showInvalidInput(): void {
    const layer = this._currentLInfo?.featureLayer
    const { invalidInput } = this.#table
    const map = layer?.getMap()
    if (!map || !invalidInput || this._currentFeature?.attributes[layer!.objectIdField] == null) return
    showMapNotice(
      map,
      substitute({ layer: layer!.name, reason: invalidInput }, jsapi.widgets.editor.saving.NLS_notChanged),
    )
  }

  /** Whether a field of the feature has unsaved input. */
  hasDraft(feature: Graphic, fieldName: string): boolean {
    return this.#table.hasDraft(feature, fieldName)
  }

  /**
   * During "attribute-change": the field's value before the user changed it. The feature may have been reloaded since.
   */
  getReplacedValue(fieldName: string): unknown {
    return this.#table.getReplacedValue(fieldName)
  }

  /** The input for the current feature that hasn't been reported yet. */
  get enteredValues(): EnteredValues {
    return this.#table.enteredValues
  }

  /** Discards the unsaved input for all features, and shows the stored values again. */
  discardDrafts(): void {
    this.#table.discardDrafts()
  }

  /** Whether everything that was entered is valid. */
  isValid(): boolean {
    return this.#table.isValid()
  }

  /** Like `isValid`, but also checks for missing values. Shows each error beside its field, and focuses the first. */
  validate(): boolean {
    return this.#table.validate()
  }

  onFieldValueChange({ field }: FieldInfo, newValue: unknown): void {
    const feature = this._currentFeature
    if (!feature || !field) return
    const value = newValue instanceof Date ? newValue.getTime() : (newValue ?? null)
    const { name } = field
    const reported = this.#reportedValues.has(name)
      ? this.#reportedValues.get(name)
      : feature.attributes[name]
    if (value === (reported ?? null)) return
    this.#reportedValues.set(name, value)
    this.onAttributeChange(feature, name, value)
  }

  onLayerEditsComplete(
    { featureLayer }: LayerInfo,
    adds: FeatureEditResult[],
    updates: FeatureEditResult[],
    deletes: FeatureEditResult[],
  ): void {
    const getSavedIds = (results: FeatureEditResult[]) =>
      results.flatMap(({ success, objectId }) => (success ? objectId : []))

    for (const { objectId, success, error } of updates) {
      const rejected = this.#pendingSaves.handleResponse(
        this.#createObjectIdTest([objectId], featureLayer),
        success,
      )
      for (const { feature, field, value } of rejected) {
        if (!field || value === undefined) continue
        if (feature === this._currentFeature) this.#reportedValues.delete(field.name)
        this.#table.keepRejectedValue(feature, field.name, {
          value,
          reason: error?.message ?? '',
          isRejected: true,
        })
      }
    }
    if (updates.length) this.refresh()

    const isDeleted = this.#createObjectIdTest(getSavedIds(deletes), featureLayer)
    const remaining = this._selection.filter((feature) => !isDeleted(feature))
    const createdIds = new Set<unknown>(
      getSavedIds(adds).filter((id) => isAwaitedByUser(featureLayer.getFeature(id))),
    )
    if (createdIds.size) {
      const { graphics, objectIdField } = featureLayer
      const features = graphics.filter(({ attributes }) => createdIds.has(attributes[objectIdField]))
      for (const feature of features) this.#layers.set(feature, featureLayer)
      const { canCreate, canUpdate } = featureLayer.getEditCapabilities()
      this.#setFeatures(features, canCreate && !canUpdate ? this._currentFeature : features[0])
    } else if (remaining.length < this._selection.length) this.#setFeatures(remaining)
  }

  override destroy(): void {
    if (!this.destroyed) this.commit()
    super.destroy()
  }

  #addLayer(info: LayerInfo): void {
    const { featureLayer: layer } = info
    addDefaults(info)
    this.own(layer.on('selection-complete', ({ features, method }) => this.#select(info, features, method)))
    this.own(layer.on('selection-clear', () => this.#selectedByLayer.get(info)?.length && this.#select(info)))
    this.own(
      layer.on('before-apply-edits', ({ updates }) => {
        const objectIds = updates.map(({ attributes }) => attributes[layer.objectIdField])
        this.#pendingSaves.markSent(this.#createObjectIdTest(objectIds, layer))
      }),
    )
    this.own(
      layer.on('edits-complete', ({ adds, updates, deletes }) =>
        this.onLayerEditsComplete(info, adds, updates, deletes),
      ),
    )
    const current = this._currentFeature
    if (current && this.#layers.get(current) === layer) this.#setFeatures(this._selection, current)
    else if (layer.getSelectedFeatures().length) this.#select(info)
  }

  #createObjectIdTest(objectIds: unknown[], layer: FeatureLayer): (feature: Graphic) => boolean {
    return (feature) =>
      this.#layers.get(feature) === layer && objectIds.includes(feature.attributes[layer.objectIdField])
  }

  #select(info: LayerInfo, newFeatures: Graphic[] = [], method = FeatureLayer.SELECTION_NEW): void {
    const { featureLayer: layer } = info
    const selected = layer.getSelectedFeatures()
    const isNew = method === FeatureLayer.SELECTION_NEW
    const features = isNew
      ? [...new Set([...newFeatures.filter((feature) => selected.includes(feature)), ...selected])]
      : selected
    for (const feature of features) this.#layers.set(feature, layer)
    this.#selectedByLayer.set(info, features)
    const [first, ...others] = this._layerInfos.flatMap(
      (layerInfo) => this.#selectedByLayer.get(layerInfo) ?? [],
    )
    // Callers number the selected features in this order: the first one, then the others from last to first.
    const list = first ? [first, ...others.reverse()] : []
    this.#setFeatures(list, isNew ? first : null)
  }

  /** Pages through these features from now on, and shows `preferred`, or else the current one or the first. */
  #setFeatures(features: Graphic[], preferred?: Graphic | null): void {
    const current = this._currentFeature
    this._selection = features
    const next = preferred ?? (current && features.includes(current) ? current : features[0])
    if (next) this.#show(next)
    else {
      this.commit()
      this.showInvalidInput()
      this.#table.leaveFeature()
      this._currentFeature = this._currentLInfo = null
    }
    this.#update()
  }

  #pageBy(step: number): void {
    const count = this._numFeatures
    if (count < 2) return
    const feature = this._selection[(this._featureIdx + step + count) % count]!
    this.#show(feature)
    this.#update()
    this.onNext(feature)
  }

  #show(feature: Graphic): void {
    const layer = this.#layers.get(feature)
    const info = this._layerInfos.find(({ featureLayer }) => featureLayer === layer && layer.loaded) ?? null
    this._featureIdx = Math.max(0, this._selection.indexOf(feature))
    const rights = info && layer!.getEditCapabilities({ feature, userId: info.userId })
    const { canUpdate = this._canUpdate, canDelete = this._canDelete } = rights ?? {}
    const hasSameRights = canUpdate === this._canUpdate && canDelete === this._canDelete
    if (feature === this._currentFeature && info === this._currentLInfo && hasSameRights) {
      this.refresh()
      return
    }
    // Unreported input belongs to the previous feature.
    this.commit()
    this.showInvalidInput()
    this.#table.leaveFeature()
    this.#reportedValues.clear()
    this._currentFeature = feature
    this._currentLInfo = info
    if (!layer || !info) return
    this._canUpdate = canUpdate
    this._canDelete = canDelete
    const isNew = feature.attributes[layer.objectIdField] == null
    this.#table.show(feature, info, canUpdate || (isNew && this._createOnlyFirstTime))
    if (isNew) this._createOnlyFirstTime = false
    if (info.showAttachments) this.attachmentEditor.showAttachments(feature, layer)
    this.#showEditSummary()
    if (this.domNode.parentElement) this.domNode.parentElement.scrollTop = 0
  }

  /** Shows who created the feature, and who changed it last. */
  #showEditSummary(): void {
    const summary = this._currentLInfo!.featureLayer.getEditSummary(this._currentFeature!)
    const node = this.attached('editorTrackingInfoDiv')
    node.textContent = summary
    node.hidden = !summary
  }

  /** Updates everything around the table. */
  #update(): void {
    const { _currentLInfo: info, _numFeatures: numFeatures } = this
    const isShown = !!info && numFeatures > 0
    const { NLS_noFeaturesSelected, NLS_of, NLS_position } = texts
    this.attached('layerName').textContent = isShown ? (info.featureLayer.name ?? '') : NLS_noFeaturesSelected
    this.attached('attributeTable').hidden = this.attached('editButtons').hidden = !isShown
    this.attached('navButtons').hidden = this.#hideNavButtons || numFeatures < 2
    this.attached('navMessage').textContent = substitute(
      { idx: this._featureIdx + 1, of: NLS_of, numFeatures },
      NLS_position,
    )
    this.attachmentEditor.domNode.hidden = !isShown || !info.showAttachments
    const isStored = isShown && this._currentFeature!.attributes[info.featureLayer.objectIdField] != null
    this.deleteBtn.domNode.hidden = !isStored || info.showDeleteButton === false || !this._canDelete
  }
}

function getFeatureLayer(feature: Graphic): FeatureLayer | null {
  const layer = feature.getLayer()
  return layer instanceof FeatureLayer ? layer : null
}
