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
import layerText from '../layerText'
import Field from './Field'
import type LayerField from './LayerField'
import { markFor } from './marks'
import { numberText } from './NumbersField'

const texts = analysis.analysisTools.form

/** Selects some of a layer's records on the map. */
export default class SelectionField extends Field<never> {
  readonly selectButton: DrawButton
  #layer: FeatureLayer | undefined
  #following: Handle | undefined
  #status = make('span', 'status', { role: 'status' })

  constructor(
    label: string,
    private source: LayerField,
    private tool: AnalysisTool,
  ) {
    super(label)
    this.group()
    this.selectButton = this.own(new DrawButton(texts.select, tool, 'extent'))
    this.own(this.selectButton.on('draw', ({ geometry }) => void this.#choose(geometry)))
    this.own(source.on('change', () => this.#take()))
    this.inputs.append(this.selectButton.domNode, this.#status)
    this.#take()
  }

  get layer(): FeatureLayer | undefined {
    return this.source.layer
  }

  read(): undefined {}

  /** Sends the layer with only the selected records. */
  override parameters(): Record<string, unknown> {
    const { layer } = this
    const ids = layer?.getSelectedFeatures().map(({ attributes }) => Number(attributes[layer.objectIdField]))
    return layer && ids?.length ? { inputLayer: layerText(layer, ids) } : {}
  }

  protected override problem(): string {
    return this.layer?.getSelectedFeatures().length ? '' : texts.nothingSelected
  }

  override clear(): void {
    this.#layer?.clearSelection()
  }

  override destroy(): void {
    this.clear()
    this.#following?.remove()
    super.destroy()
  }

  #take(): void {
    const { layer } = this
    if (layer === this.#layer) return
    this.clear()
    this.#following?.remove()
    this.#layer = layer
    this.#following =
      layer &&
      handles(
        layer.on('selection-complete', () => this.#show()),
        layer.on('selection-clear', () => this.#show()),
      )
    this.#show()
  }

  async #choose(geometry: Geometry): Promise<void> {
    try {
      await this.layer?.selectFeatures({ geometry })
    } catch (error) {
      this.#status.textContent = (error as Error).message
    }
  }

  #show(): void {
    const selected = this.layer?.getSelectedFeatures() ?? []
    const { graphics } = this.tool.map
    for (const mark of this.marks.splice(0)) graphics.remove(mark)
    for (const { geometry } of selected)
      if (geometry) this.marks.push(graphics.add(new Graphic(geometry, markFor(geometry))))
    this.#status.textContent = selected.length
      ? substitute({ count: numberText(selected.length) }, texts.selected)
      : ''
    this.changed()
  }
}
