import FeatureLayer from 'corvane/layers/FeatureLayer'
import URLInput from 'kesto/controls/URLInput'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import requireValid from './requireValid'

/** Edits the URL of something that the task's service reads itself. */
export default class ObjectUrlEditor extends BaseEditor {
  override editorName = 'ObjectUrlEditor'
  #box: URLInput

  constructor(args: EditorArguments) {
    super(args)
    const value = typeof args.value === 'string' ? args.value : ''
    this.#box = this.own(new URLInput({ rest: false, required: false, label: this.label, value }))
    this.#box.placeAt(this)
  }

  override getValue(): string {
    return this.#box.value
  }

  /** Adopts the URL of the selected layer. */
  override update(layer: unknown): void {
    if (layer instanceof FeatureLayer && layer.url) this.#box.value = layer.url
  }

  override reportValidity(): void {
    requireValid(this.#box)
  }

  override async getGPValue(): Promise<{ url: string } | null> {
    this.reportValidity()
    const url = this.getValue()
    return url ? this.wrapGPValue({ url }) : null
  }
}
