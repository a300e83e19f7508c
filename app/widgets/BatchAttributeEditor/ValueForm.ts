import AttributeInspector, { type AttributeInspectorEvents } from 'corvane/controls/AttributeInspector'
import type Graphic from 'corvane/graphic'
import type { Attributes } from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import withOwnNames from 'corvane/layers/withOwnNames'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import PageKeeper from 'toolkit/PageKeeper'
import type { CommonField } from './BatchConfig'
import { inspectorFields, makeHelperLayer, summarize } from './helperLayer'
import type { MapLayer } from './mapLayers'
import type texts from './nls/strings.json'

/** One form for many features: it shows what they have in common, and keeps what is entered until that is saved. */
export default class ValueForm extends Control<{ change: object; save: object }> {
  /** What was entered, by field. */
  values: Attributes = {}
  attrInspector: AttributeInspector | null = null
  #changes = make('span', 'to-be-saved', { role: 'status' })
  #discard: HTMLButtonElement
  #save: HTMLButtonElement
  /** For what is entered, and not all features have yet. */
  #page = this.own(new PageKeeper())

  constructor(
    private nls: typeof texts,
    private fields: CommonField[],
  ) {
    super()
    const { discard, editorPopupMultipleValues, editorPopupSaveBtn } = nls
    this.#save = make('button', 'kesto-btn', { type: 'button', textContent: editorPopupSaveBtn })
    this.#save.id = 'attrInspectorSaveBtn'
    this.#discard = make('button', 'kesto-btn kesto-btn-vacation', { type: 'button', textContent: discard })
    this.listen(this.#save, 'click', () => this.emit('save', {}))
    // What is being typed is told of once it is left.
    this.listen(this.domNode, 'input', () => this.#page.keep())
    this.listen(this.domNode, 'focusout', () => this.#tellChanges())
    // What stands for several values is replaced as a whole.
    for (const type of ['focusin', 'click'])
      this.listen(this.domNode, type, ({ target }) => {
        if (target instanceof HTMLInputElement && target.value === editorPopupMultipleValues) target.select()
      })
  }

  /** Begins anew for other features; what was entered before and isn't saved is meant for them, too. */
  show(layer: MapLayer, features: Graphic[]): void {
    this.leave()
    this.fields = withOwnNames({ fields: this.fields }, layer.layer.fields).fields
    const fieldInfos = inspectorFields(layer, this.fields)
    const { typeIdField } = layer.layer
    const names = [...fieldInfos.map(({ fieldName }) => fieldName), ...(typeIdField ? [typeIdField] : [])]
    const summary = summarize(features, names, this.nls.editorPopupMultipleValues)
    const featureLayer = makeHelperLayer(layer, { ...summary, ...this.values })
    const inspector = new AttributeInspector({
      layerInfos: [{ featureLayer, isEditable: true, showDeleteButton: false, fieldInfos }],
      hideNavButtons: true,
    })
    inspector.deleteBtn.domNode.after(this.#save, this.#discard, this.#changes)
    inspector.on('attribute-change', (change) => this._attrInspectorAttrChange(change))
    inspector.showFeature(featureLayer.graphics[0]!, featureLayer)
    this.#discard.onclick = () => {
      this.clear()
      this.show(layer, features)
    }
    this.attrInspector = inspector.placeAt(this)
    this.#tellChanges()
  }

  /** Takes also what is half entered. */
  leave(): void {
    this.attrInspector?.destroy()
    this.attrInspector = null
  }

  clear(): void {
    this.leave()
    this.values = {}
    this.#page.remove()
  }

  /** Why it can't be saved yet. */
  getProblem(): string {
    const { inputValueError, noValues } = this.nls.errors
    this.attrInspector!.commit()
    if (!this.attrInspector!.isValid()) return inputValueError
    return Object.keys(this.values).length ? '' : noValues
  }

  override destroy(): void {
    this.leave()
    super.destroy()
  }

  _attrInspectorAttrChange(change: AttributeInspectorEvents['attribute-change']): void {
    const { feature, fieldName, fieldValue } = change
    feature.attributes[fieldName] = fieldValue
    if (fieldValue === this.nls.editorPopupMultipleValues) delete this.values[fieldName]
    else this.values[fieldName] = fieldValue
    this.#tellChanges()
    this.emit('change', {})
  }

  /** Nobody writes to hundreds of features what they have forgotten to have entered. */
  #tellChanges(): void {
    const names = this.fields
      .filter(({ name }) => name in this.values)
      .map(({ name, alias }) => alias || name)
    this.#page.keep(names.length > 0)
    this.#discard.hidden = !names.length
    this.#changes.textContent = names.length
      ? substitute({ fields: names.join(', ') }, this.nls.toBeSaved)
      : ''
  }
}
