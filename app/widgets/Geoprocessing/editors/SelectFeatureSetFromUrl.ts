import { abortable } from 'corvane/deferredUtils'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import CheckBox from 'kesto/controls/CheckBox'
import LoadingIndicator from 'kesto/controls/LoadingIndicator'
import Message from 'kesto/controls/Message'
import URLInput from 'kesto/controls/URLInput'
import readAll from 'kesto/export/readAll'
import { silentMonitor } from 'kesto/export/runExport'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import type { RecordSetDescription } from '../GPWidgetConfig'
import type texts from '../nls/strings.json'
import { defaultSymbols } from './SelectFeatureSetFromFile'

/** Provides all features of the layer at a URL that the user enters. */
export default class SelectFeatureSetFromUrl extends BaseEditor {
  declare nls: typeof texts
  override editorName = 'SelectFeatureSetFromUrl'
  featureSetUrl: URLInput
  visibleCheckbox?: CheckBox
  inputLayer = new GraphicsLayer()
  #loading = this.own(new LoadingIndicator({ hidden: true }))
  #controller = this.own(new AbortController())

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-url' })
    const { map, param, nls, inputLayer, label } = this
    const { symbol, featureSetUrl: value, showUrlContent } = param
    const contentSymbol = fromJson(symbol)
    if (contentSymbol) inputLayer.setRenderer(new SimpleRenderer(contentSymbol))
    map.addLayer(inputLayer)
    this.own({ remove: () => map.removeLayer(inputLayer) })
    const box = new URLInput({ value, label, placeholder: nls.urlPlaceholder, required: false })
    this.featureSetUrl = this.own(box).placeAt(this)
    if (showUrlContent !== true) return
    const onChange = (isShown: boolean) => (isShown ? void this.#showContent() : inputLayer.clear())
    this.visibleCheckbox = this.own(new CheckBox({ text: nls.showLayerContent, onChange })).placeAt(this)
    this.#loading.placeAt(this.visibleCheckbox)
  }

  override getValue(): string {
    return this.featureSetUrl.value
  }

  override async getGPValue(signal = silentMonitor.signal): Promise<FeatureSet | null> {
    if (!this.getValue()) return null
    const { spatialReference } = (this.param.defaultValue ?? {}) as RecordSetDescription
    const outSpatialReference = spatialReference ?? this.map.spatialReference
    return readAll(
      this.getValue(),
      { returnGeometry: true, outSpatialReference },
      { ...silentMonitor, signal },
    )
  }

  override update(layer: unknown): void {
    if (layer instanceof FeatureLayer && layer.url) this.featureSetUrl.value = layer.url
  }

  /** Shows the features in the current extent, up to the service's limit. That is enough for a preview. */
  async #showContent(): Promise<void> {
    const { featureSetUrl, map, inputLayer, nls } = this
    const box = this.visibleCheckbox!
    if (!featureSetUrl.value || !featureSetUrl.isValid()) {
      new Message({ text: nls.invalidUrl })
      return
    }
    box.setStatus(false)
    this.#loading.show()
    try {
      const query = new Query({
        geometry: map.extent,
        outSpatialReference: map.spatialReference,
        returnGeometry: true,
        outFields: ['*'],
      })
      const task = new QueryTask(featureSetUrl.value)
      const { features, geometryType } = await abortable(task.execute(query), this.#controller.signal)
      const symbol = inputLayer.renderer ? null : defaultSymbols[geometryType ?? '']?.()
      if (symbol) inputLayer.setRenderer(new SimpleRenderer(symbol))
      for (const feature of features) inputLayer.add(feature)
    } catch (error) {
      if (!this.destroyed) new Message({ text: (error as Error).message })
    }
    box.setStatus(true)
    this.#loading.hide()
  }
}
