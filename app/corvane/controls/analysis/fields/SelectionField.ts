import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import type Geometry from '../../../geometry/Geometry'
import Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import type FeatureLayer from '../../../layers/FeatureLayer'
import analysis from '../../../nls/analysis'
import type AnalysisTool from '../AnalysisTool'
import DrawButton from '../DrawButton'
import serializeLayer from '../serializeLayer'
import { createGraphicSymbol } from './createGraphicSymbol'
import Field from './Field'
import type LayerField from './LayerField'
import { formatNumber } from './NumbersField'

const texts = analysis.analysisTools.form

/** Selects some of a layer's records on the map. */
export default class SelectionField extends Field<never> {
  readonly selectButton: DrawButton
  #watchedLayer: FeatureLayer | undefined
  #layerListeners: Handle | undefined
  #status = make('span', 'status', { role: 'status' })

  constructor(
    label: string,
    private source: LayerField,
    private tool: AnalysisTool,
  ) {
    super(label)
    this.makeGroup()
    this.selectButton = this.own(new DrawButton(texts.select, tool, 'extent'))
    this.own(this.selectButton.on('draw', ({ geometry }) => void this.#selectFeatures(geometry)))
    this.own(source.on('change', () => this.#updateLayer()))
    this.inputs.append(this.selectButton.domNode, this.#status)
    this.#updateLayer()
  }

  get layer(): FeatureLayer | undefined {
    return this.source.layer
  }

  read(): undefined {}

  /** Sends the layer with only the selected records. */
  override getParameters(): Record<string, unknown> {
    const { layer } = this
    const selected = layer?.getSelectedFeatures() ?? []
    // In layers that exist only on the page, IDs can be texts.
    const ids = selected.map(({ attributes }) => attributes[layer!.objectIdField] as number | string)
    return layer && ids.length ? { inputLayer: serializeLayer(layer, ids) } : {}
  }

  protected override getProblem(): string {
    return this.layer?.getSelectedFeatures().length ? '' : texts.nothingSelected
  }

  override clear(): void {
    this.#watchedLayer?.clearSelection()
  }

  override destroy(): void {
    this.clear()
    this.#layerListeners?.remove()
    super.destroy()
  }

  #updateLayer(): void {
    const { layer } = this
    if (layer === this.#watchedLayer) return
    this.clear()
    this.#layerListeners?.remove()
    this.#watchedLayer = layer
    this.#layerListeners =
      layer &&
      handles(
        layer.on('selection-complete', () => this.#showSelection()),
        layer.on('selection-clear', () => this.#showSelection()),
      )
    this.#showSelection()
  }

  async #selectFeatures(geometry: Geometry): Promise<void> {
    const { layer } = this
    try {
      await layer?.selectFeatures({ geometry, timeExtent: layer._time })
    } catch (error) {
      this.#status.textContent = (error as Error).message
    }
  }

  #showSelection(): void {
    const selected = this.layer?.getSelectedFeatures() ?? []
    const { graphics: mapGraphics } = this.tool.map
    for (const graphic of this.graphics.splice(0)) mapGraphics.remove(graphic)
    for (const { geometry } of selected)
      if (geometry) this.graphics.push(mapGraphics.add(new Graphic(geometry, createGraphicSymbol(geometry))))
    this.#status.textContent = selected.length
      ? substitute({ count: formatNumber(selected.length) }, texts.selected)
      : ''
    this.reportChange()
  }
}
