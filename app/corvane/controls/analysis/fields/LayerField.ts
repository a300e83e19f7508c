import Extent from '../../../geometry/Extent'
import type Geometry from '../../../geometry/Geometry'
import { getJsonType } from '../../../geometry/jsonUtils'
import Polygon from '../../../geometry/Polygon'
import Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import whenLoaded from '../../../layers/whenLoaded'
import analysis from '../../../nls/analysis'
import type { PortalItem } from '../../browseItems/ItemPortal'
import type AnalysisTool from '../AnalysisTool'
import DrawButton from '../DrawButton'
import Select from '../form/Select'
import serializeLayer, { titleOf } from '../serializeLayer'
import type { ReadyToUseLayer } from '../shared/readyToUseLayers'
import utils from '../utils'
import { createGraphicSymbol } from './createGraphicSymbol'
import Field from './Field'

const texts = analysis.analysisTools.form
const drawnValue = 'drawn'

export interface LayerOptions {
  value?: FeatureLayer
  isOptional?: boolean
  /** The label for selecting no layer. */
  emptyLabel?: string
  /** Lets the user also draw on the map: one shape, or several points. */
  drawType?: 'point' | 'points' | 'polygon' | 'extent'
}

/** Selects one of the map's layers, or what the user draws instead. */
export default class LayerField extends Field<string> {
  readonly drawButton: DrawButton | null = null
  readonly select = this.own(new Select())
  #layers: (FeatureLayer | ReadyToUseLayer)[]

  constructor(
    label: string,
    layers: FeatureLayer[],
    private tool: AnalysisTool,
    { value, isOptional = false, emptyLabel = texts.none, drawType }: LayerOptions = {},
  ) {
    super(label)
    // A copy, because layers from the portal are only added to this field.
    this.#layers = [...layers]
    this.isOptional = isOptional
    const prompt = layers.length || drawType ? texts.chooseLayer : texts.noLayer
    this.select.addOption([
      { value: '', label: isOptional ? emptyLabel : prompt },
      ...layers.map((layer, index) => ({ value: index, label: titleOf(layer), selected: layer === value })),
    ])
    this.connectInput(this.select.domNode)
    this.inputs.append(this.select.domNode)
    if (!drawType) return
    const type = drawType === 'points' ? 'point' : drawType
    this.drawButton = this.own(new DrawButton(texts.draw, tool, type, drawType === 'points'))
    this.drawButton.placeAt(this.inputs)
    this.own(this.drawButton.on('draw', ({ geometry }) => this.#addShape(geometry, drawType === 'points')))
  }

  get layer(): FeatureLayer | undefined {
    const { value } = this.select
    const layer = typeof value === 'number' ? this.#layers[value] : undefined
    return layer && 'lyr' in layer ? layer.lyr : layer
  }

  /** Whether the user has selected a layer or drawn something. */
  get hasValue(): boolean {
    return !!this.layer || this.graphics.length > 0
  }

  override get title(): string {
    return this.layer ? titleOf(this.layer) : ''
  }

  read(): string | undefined {
    if (this.layer) return this.serialize(this.layer)
    if (!this.graphics.length) return
    const geometryType = getJsonType(this.graphics[0]!.geometry!)
    const features = this.graphics.map(({ geometry }) => ({ geometry: geometry!.toJson(), attributes: {} }))
    return JSON.stringify({
      layerDefinition: { name: texts.drawn, geometryType, fields: [] },
      featureSet: { geometryType, features },
    })
  }

  /** Serializes a layer, or its latest version: a task that runs again replaces its result with a new layer. */
  serialize(layer: FeatureLayer): string {
    return serializeLayer((this.tool.map.getLayer(layer.id) as FeatureLayer | undefined) ?? layer)
  }

  /** Adds and selects a ready-to-use layer that the user has selected in the portal's dialog. */
  async selectPortalItem(item: PortalItem): Promise<void> {
    const { select: layersSelect, tool: widget } = this
    const options = { item, layersSelect, layers: this.#layers, widget, browseDialog: widget._browsedlg! }
    await utils.addAnalysisReadyLayer(options)
    if (this.layer) await whenLoaded(this.layer)
    this.reportChange()
  }

  override clear(): void {
    for (const graphic of this.graphics.splice(0)) this.tool.map.graphics.remove(graphic)
    this.select.removeOption(this.select.getOptions().filter(({ value }) => value === drawnValue))
  }

  override destroy(): void {
    this.clear()
    super.destroy()
  }

  protected override getProblem(): string {
    if (this.hasValue || this.isOptional) return ''
    return this.drawButton ? texts.placeMissing : texts.layerMissing
  }

  protected override reportChange(): void {
    // While the portal's dialog is open, the previous value still counts.
    if (this.select.value === 'browse') return
    if (this.select.value !== drawnValue) this.clear()
    super.reportChange()
  }

  #addShape(geometry: Geometry, keepsOthers: boolean): void {
    if (!keepsOthers) this.clear()
    const shape = geometry instanceof Extent ? Polygon.fromExtent(geometry) : geometry
    this.graphics.push(this.tool.map.graphics.add(new Graphic(shape, createGraphicSymbol(shape))))
    if (this.select.value !== drawnValue)
      this.select.addOption({ value: drawnValue, label: texts.drawn, selected: true })
    this.reportChange()
  }
}
