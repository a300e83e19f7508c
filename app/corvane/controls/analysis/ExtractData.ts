import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import CheckboxField from './fields/CheckboxField'
import ChoiceField from './fields/ChoiceField'
import LayersField from './fields/LayersField'

const texts = analysis.analysisTools.ExtractData

/** Exports the records of layers to a file. */
export default class ExtractData extends AnalysisTool {
  protected readonly task = 'ExtractData'
  protected readonly resultTitle = texts.result

  input = this.add(
    'inputLayers',
    new LayersField(texts.layers, this.getLayers('featureLayers').filter(canExport)),
  )
  bounds = this.addLayerField('extent', texts.bounds, {
    from: 'featureLayers',
    shape: 'area',
    isOptional: true,
    emptyLabel: texts.everywhere,
    drawType: 'extent',
  })
  _drawExtentBtn = this.bounds.drawButton
  clipToArea = this.add('clip', new CheckboxField(texts.clips))
  format = this.add('dataFormat', new ChoiceField(texts.format, texts.formats))

  get _toolbar() {
    return this._drawExtentBtn?.toolbar ?? null
  }

  protected override updateFields(): void {
    this.clipToArea.isShown = this.bounds.hasValue
  }
}

/** Whether the layer's owner allows users to export its records. */
function canExport({ capabilities }: { capabilities: string }): boolean {
  return capabilities.split(',').includes('Extract')
}
