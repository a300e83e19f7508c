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
import layerText, { titleOf } from '../layerText'
import type { ReadyLayer } from '../shared/readyToUseLayers'
import utils from '../utils'
import Field from './Field'
import { markFor } from './marks'

const texts = analysis.analysisTools.form
const drawn = 'drawn'

export interface LayerOptions {
  value?: FeatureLayer
  isOptional?: boolean
  /** The label for selecting no layer. */
  nothing?: string
  /** Lets the user also draw on the map: one shape, or several points. */
  draws?: 'point' | 'points' | 'polygon' | 'extent'
}

/** Selects one of the map's layers, or what the user draws instead. */
export default class LayerField extends Field<string> {
  readonly drawButton: DrawButton | null = null
  readonly select = this.own(new Select())
  #layers: (FeatureLayer | ReadyLayer)[]

  constructor(
    label: string,
    layers: FeatureLayer[],
    private tool: AnalysisTool,
    { value, isOptional = false, nothing = texts.none, draws }: LayerOptions = {},
  ) {
    super(label)
    // A copy, because layers from the portal are only added to this field.
    this.#layers = [...layers]
    this.isOptional = isOptional
    const missing = layers.length || draws ? texts.chooseLayer : texts.noLayer
    this.select.addOption([
      { value: '', label: isOptional ? nothing : missing },
      ...layers.map((layer, index) => ({ value: index, label: titleOf(layer), selected: layer === value })),
    ])
    this.labelled(this.select.domNode)
    this.inputs.append(this.select.domNode)
    if (!draws) return
    const type = draws === 'points' ? 'point' : draws
    this.drawButton = this.own(new DrawButton(texts.draw, tool, type, draws === 'points'))
    this.drawButton.placeAt(this.inputs)
    this.own(this.drawButton.on('draw', ({ geometry }) => this.#take(geometry, draws === 'points')))
  }

  get layer(): FeatureLayer | undefined {
    const { value } = this.select
    const layer = typeof value === 'number' ? this.#layers[value] : undefined
    return layer && 'lyr' in layer ? layer.lyr : layer
  }

  /** Whether the user has selected a layer or drawn something. */
  get hasAnswer(): boolean {
    return !!this.layer || this.marks.length > 0
  }

  override get title(): string {
    return this.layer ? titleOf(this.layer) : ''
  }

  read(): string | undefined {
    if (this.layer) return layerText(this.layer)
    if (!this.marks.length) return
    const geometryType = getJsonType(this.marks[0]!.geometry!)
    const features = this.marks.map(({ geometry }) => ({ geometry: geometry!.toJson(), attributes: {} }))
    return JSON.stringify({
      layerDefinition: { name: texts.drawn, geometryType, fields: [] },
      featureSet: { geometryType, features },
    })
  }

  /** Adds and selects a ready-to-use layer that the user has selected in the portal's dialog. */
  async takeItem(item: PortalItem): Promise<void> {
    const { select: layersSelect, tool: widget } = this
    const choice = { item, layersSelect, layers: this.#layers, widget, browseDialog: widget._browsedlg! }
    await utils.addAnalysisReadyLayer(choice)
    if (this.layer) await whenLoaded(this.layer)
    this.changed()
  }

  override clear(): void {
    for (const graphic of this.marks.splice(0)) this.tool.map.graphics.remove(graphic)
    this.select.removeOption(this.select.getOptions().filter(({ value }) => value === drawn))
  }

  override destroy(): void {
    this.clear()
    super.destroy()
  }

  protected override problem(): string {
    if (this.hasAnswer || this.isOptional) return ''
    return this.drawButton ? texts.placeMissing : texts.layerMissing
  }

  protected override changed(): void {
    // While the portal's dialog is open, the previous value still counts.
    if (this.select.value === 'browse') return
    if (this.select.value !== drawn) this.clear()
    super.changed()
  }

  #take(geometry: Geometry, isOneMore: boolean): void {
    if (!isOneMore) this.clear()
    const shape = geometry instanceof Extent ? Polygon.fromExtent(geometry) : geometry
    this.marks.push(this.tool.map.graphics.add(new Graphic(shape, markFor(shape))))
    if (this.select.value !== drawn)
      this.select.addOption({ value: drawn, label: texts.drawn, selected: true })
    this.changed()
  }
}
