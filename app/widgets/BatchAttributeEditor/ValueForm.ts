import AttributeInspector, { type AttributeInspectorEvents } from 'corvane/controls/AttributeInspector'
import type Graphic from 'corvane/graphic'
import type { Attributes } from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import PageKeeper from 'toolkit/PageKeeper'
import type { CommonField } from './BatchConfig'
import { inspectorFields, makeHelperLayer, summarize } from './helperLayer'
import type { MapLayer } from './mapLayers'
import type texts from './nls/strings.json'

/** One form for many features: it shows what they have in common, and keeps what is entered until that is saved. */
export default class ValueForm extends Control<{ save: object }> {
  /** What was entered, by field. */
  values: Attributes = {}
  attrInspector: AttributeInspector | null = null
  #changes = make('span', 'to-be-saved', { role: 'status' })
  #save: HTMLButtonElement
  #told = ''
  /** What the features have in common, and the one that stands for them. */
  #common: Attributes = {}
  #standIn: Graphic | null = null
  /** For what is entered, and not all features have yet. */
  #page = this.own(new PageKeeper())

  constructor(
    private nls: typeof texts,
    private fields: CommonField[],
  ) {
    super()
    const { editorPopupMultipleValues, editorPopupSaveBtn } = nls
    this.#save = make('button', 'kesto-btn', { type: 'button', textContent: editorPopupSaveBtn })
    this.#save.id = 'attrInspectorSaveBtn'
    this.listen(this.#save, 'click', () => this.emit('save', {}))
    // What is being typed is told of once it is left.
    this.listen(this.domNode, 'input', () => this.#page.keep())
    this.listen(this.domNode, 'focusout', () => this.#tellChanges())
    // What stands for several values is replaced as a whole, wherever a second click or a key has put the caret.
    // Safari wants to know that before "beforeinput", which alone comes with a phone's keys.
    for (const type of ['click', 'keydown', 'paste', 'beforeinput'])
      this.listen(this.domNode, type, ({ target }) => {
        const { value, textContent } = target as HTMLTextAreaElement
        if ((value ?? textContent) !== editorPopupMultipleValues) return
        if (target instanceof HTMLTextAreaElement) target.select()
        else getSelection()!.selectAllChildren(target as HTMLElement)
      })
  }

  /** Begins anew for other features; what was entered before and isn't saved is meant for them, too. */
  show(layer: MapLayer, features: Graphic[]): void {
    this.leave()
    this.fields = withLayerFieldNames({ fields: this.fields }, layer.layer.fields).fields
    const fieldInfos = inspectorFields(layer, this.fields)
    const { typeIdField } = layer.layer
    const names = [...fieldInfos.map(({ fieldName }) => fieldName), ...(typeIdField ? [typeIdField] : [])]
    this.#common = summarize(features, names, this.nls.editorPopupMultipleValues)
    const featureLayer = makeHelperLayer(layer, { ...this.#common, ...this.values })
    this.#standIn = featureLayer.graphics[0]!
    const inspector = new AttributeInspector({
      layerInfos: [{ featureLayer, isEditable: true, showDeleteButton: false, fieldInfos }],
      hideNavButtons: true,
    })
    inspector.deleteBtn.domNode.after(this.#save, this.#changes)
    inspector.on('attribute-change', (change) => this._attrInspectorAttrChange(change))
    inspector.showFeature(this.#standIn, featureLayer)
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
    const isEmptyAnyway = fieldValue === null && this.#common[fieldName] === null
    // What stands for several values does so in bold, too.
    const isSeveral = stripHTML(fieldValue) === this.nls.editorPopupMultipleValues
    if (isEmptyAnyway || isSeveral) delete this.values[fieldName]
    else this.values[fieldName] = fieldValue
    this.#tellChanges()
  }

  /** What is entered, in words. */
  get summary(): string {
    return substitute({ fields: this.#changed.map(({ text }) => text).join(', ') }, this.nls.toBeSaved)
  }

  /** Whether something is to be taken away. */
  get empties(): boolean {
    return Object.values(this.values).includes(null)
  }

  get #changed(): { name: string; text: string }[] {
    return this.fields
      .filter(({ name }) => name in this.values)
      .map(({ name, alias }) => {
        const field = alias || name
        return { name, text: this.values[name] === null ? substitute({ field }, this.nls.emptied) : field }
      })
  }

  /** Nobody writes to hundreds of features what they have forgotten to have entered. */
  #tellChanges(): void {
    // What is being pressed beside it doesn't move from under the pointer.
    if (document.querySelector(':active')) {
      setTimeout(() => this.destroyed || this.#tellChanges(), 50)
      return
    }
    const changed = this.#changed
    this.#page.keep(changed.length > 0)
    // Nor does a button go that the keyboard is about to reach.
    const { summary } = this
    if (summary === this.#told) return
    this.#told = summary
    const [before = '', after = ''] = changed.length ? this.nls.toBeSaved.split('${fields}') : []
    this.#changes.replaceChildren(before, ...changed.flatMap((one) => this.#wayBack(one)), after)
  }

  /** A field that is to be saved, and a button that leaves it as it is everywhere. */
  #wayBack({ name, text }: { name: string; text: string }): HTMLElement {
    const button = make('button', '', { type: 'button', textContent: this.nls.discard })
    button.setAttribute('aria-description', text)
    button.onclick = (event) => {
      if (isSecondClick(event)) return
      delete this.values[name]
      this.#standIn!.attributes[name] = this.#common[name]
      this.attrInspector!.refresh()
      this.#tellChanges()
      this.#save.focus()
    }
    const line = make('span')
    line.append(text, button)
    return line
  }
}
