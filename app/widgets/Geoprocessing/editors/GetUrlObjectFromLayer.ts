import FeatureLayer from 'corvane/layers/FeatureLayer'
import make from 'toolkit/make'
import BaseEditor, { type EditorArguments } from '../BaseEditor'

/** Selects one of the map's feature layers, and passes its URL to the task. */
export default class GetUrlObjectFromLayer extends BaseEditor {
  override editorName = 'GetUrlObjectFromLayer'
  declare geometryType?: string
  #select = make('select', 'kesto-input')

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-sffl' })
    this.#select.ariaLabel = this.label
    for (const { id, label, title, name } of this.#layers)
      this.#select.add(new Option(label || title || name || id, id))
    if (args.value) this.#select.value = String(args.value)
    this.domNode.append(this.#select)
  }

  get #layers(): (FeatureLayer & { label?: string; title?: string })[] {
    const { map, geometryType } = this
    return map.graphicsLayerIds
      .map((id) => map.getLayer(id))
      .filter((layer) => layer instanceof FeatureLayer)
      .filter((layer) => !geometryType || layer.geometryType === geometryType)
  }

  /** Returns the layer's ID. */
  override getValue(): string {
    return this.#select.value
  }

  override update(layer: unknown): void {
    if (layer instanceof FeatureLayer && this.#layers.includes(layer)) this.#select.value = layer.id
  }

  override async getGPValue(): Promise<{ url: string } | null> {
    const url = this.map.getLayer(this.getValue())?.url
    return url ? this.wrapGPValue({ url }) : null
  }
}
