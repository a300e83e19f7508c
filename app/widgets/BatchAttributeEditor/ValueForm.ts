import AttributeInspector, { type AttributeInspectorEvents } from 'corvane/controls/AttributeInspector'
import type Graphic from 'corvane/graphic'
import type { Attributes } from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import UnloadGuard from 'toolkit/UnloadGuard'
import type { CommonField } from './BatchConfig'
import { inspectorFields, makeHelperLayer, summarize } from './helperLayer'
import type { MapLayer } from './mapLayers'
import type texts from './nls/strings.json'

/** A form for many features at once. It shows their common values, and keeps what the user enters until it is saved. */
export default class ValueForm extends Control<{ save: object }> {
  /** The values that the user has entered, by field. */
  values: Attributes = {}
  attrInspector: AttributeInspector | null = null
  #changesNode = make('span', 'to-be-saved', { role: 'status' })
  #saveButton: HTMLButtonElement
  #lastSummary = ''
  /** The features' common values, and the feature that represents all of them in the form. */
  #commonValues: Attributes = {}
  #formFeature: Graphic | null = null
  /** Makes the browser ask before it closes the page while there are unsaved values. */
  #unloadGuard = this.own(new UnloadGuard())

  constructor(
    private nls: typeof texts,
    private fields: CommonField[],
  ) {
    super()
    const { editorPopupMultipleValues, editorPopupSaveBtn } = nls
    this.#saveButton = make('button', 'kesto-btn', { type: 'button', textContent: editorPopupSaveBtn })
    this.#saveButton.id = 'attrInspectorSaveBtn'
    this.listen(this.#saveButton, 'click', () => this.emit('save', {}))
    // The list of changes is updated when the user leaves the field.
    this.listen(this.domNode, 'input', () => this.#unloadGuard.setActive())
    this.listen(this.domNode, 'focusout', () => this.#showChanges())
    // Select the placeholder for different values, so that typing replaces all of it, wherever a click or key has put
    // the cursor. On-screen keyboards only fire "beforeinput", which is too late for Safari.
    for (const type of ['click', 'keydown', 'paste', 'beforeinput'])
      this.listen(this.domNode, type, ({ target }) => {
        const { value, textContent } = target as HTMLTextAreaElement
        if ((value ?? textContent) !== editorPopupMultipleValues) return
        if (target instanceof HTMLTextAreaElement) target.select()
        else getSelection()!.selectAllChildren(target as HTMLElement)
      })
  }

  /** Shows other features. Values that were entered before and haven't been saved apply to them, too. */
  show(mapLayer: MapLayer, features: Graphic[]): void {
    this.close()
    this.fields = withLayerFieldNames({ fields: this.fields }, mapLayer.layer.fields).fields
    const fieldInfos = inspectorFields(mapLayer, this.fields)
    const { typeIdField } = mapLayer.layer
    const names = [...fieldInfos.map(({ fieldName }) => fieldName), ...(typeIdField ? [typeIdField] : [])]
    this.#commonValues = summarize(features, names, this.nls.editorPopupMultipleValues)
    const featureLayer = makeHelperLayer(mapLayer, { ...this.#commonValues, ...this.values })
    this.#formFeature = featureLayer.graphics[0]!
    // If the layer no longer has any of the configured fields, the inspector must not offer all others instead.
    const isOutdated = this.fields.length > 0 && !fieldInfos.length
    const hideFields = isOutdated ? mapLayer.layer.fields.map(({ name }) => name) : []
    const inspector = new AttributeInspector({
      layerInfos: [{ featureLayer, isEditable: true, showDeleteButton: false, fieldInfos, hideFields }],
      hideNavButtons: true,
    })
    inspector.deleteBtn.domNode.after(this.#saveButton, this.#changesNode)
    inspector.on('attribute-change', (change) => this._attrInspectorAttrChange(change))
    inspector.showFeature(this.#formFeature, featureLayer)
    this.attrInspector = inspector.placeAt(this)
    this.#showChanges()
  }

  /** A value that is still being entered is kept. */
  close(): void {
    this.attrInspector?.destroy()
    this.attrInspector = null
  }

  clear(): void {
    this.close()
    this.values = {}
    this.#unloadGuard.remove()
  }

  /** Why the form can't be saved yet, or an empty text. */
  getProblem(): string {
    const { inputValueError, noValues } = this.nls.errors
    this.attrInspector!.commit()
    if (!this.attrInspector!.isValid()) return inputValueError
    return Object.keys(this.values).length ? '' : noValues
  }

  override destroy(): void {
    this.close()
    super.destroy()
  }

  _attrInspectorAttrChange(change: AttributeInspectorEvents['attribute-change']): void {
    const { feature, fieldName, fieldValue } = change
    feature.attributes[fieldName] = fieldValue
    const wasEmpty = fieldValue === null && this.#commonValues[fieldName] === null
    // The placeholder may be formatted, for example in bold.
    const isPlaceholder = stripHTML(fieldValue) === this.nls.editorPopupMultipleValues
    if (wasEmpty || isPlaceholder) delete this.values[fieldName]
    else this.values[fieldName] = fieldValue
    this.#showChanges()
  }

  /** A text that lists the fields that will be saved. */
  get summary(): string {
    return substitute({ fields: this.#changedFields.map(({ text }) => text).join(', ') }, this.nls.toBeSaved)
  }

  /** Whether saving clears any field. */
  get clearsFields(): boolean {
    return Object.values(this.values).includes(null)
  }

  get #changedFields(): { name: string; text: string }[] {
    return this.fields
      .filter(({ name }) => name in this.values)
      .map(({ name, alias }) => {
        const field = alias || name
        return { name, text: this.values[name] === null ? substitute({ field }, this.nls.emptied) : field }
      })
  }

  /** Lists the unsaved changes, so that users don't save a forgotten value to hundreds of features. */
  #showChanges(): void {
    // While the user is pressing a button next to the list, don't move it from under the pointer.
    if (document.querySelector(':active')) {
      setTimeout(() => this.destroyed || this.#showChanges(), 50)
      return
    }
    const changed = this.#changedFields
    this.#unloadGuard.setActive(changed.length > 0)
    // Don't replace an unchanged list, because the focus may be about to move to one of its buttons.
    const { summary } = this
    if (summary === this.#lastSummary) return
    this.#lastSummary = summary
    const [before = '', after = ''] = changed.length ? this.nls.toBeSaved.split('${fields}') : []
    this.#changesNode.replaceChildren(
      before,
      ...changed.flatMap((field) => this.#createChangeItem(field)),
      after,
    )
  }

  /** A field that will be saved, and a button to discard the change. */
  #createChangeItem({ name, text }: { name: string; text: string }): HTMLElement {
    const button = make('button', '', { type: 'button', textContent: this.nls.discard })
    button.setAttribute('aria-description', text)
    button.onclick = (event) => {
      if (isSecondClick(event)) return
      delete this.values[name]
      this.#formFeature!.attributes[name] = this.#commonValues[name]
      this.attrInspector!.refresh()
      this.#showChanges()
      this.#saveButton.focus()
    }
    const item = make('span')
    item.append(text, button)
    return item
  }
}
