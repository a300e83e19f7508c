import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import CheckField from './fields/CheckField'
import ChoiceField from './fields/ChoiceField'
import LayersField from './fields/LayersField'

const texts = analysis.analysisTools.ExtractData

/** Exports the records of layers to a file. */
export default class ExtractData extends AnalysisTool {
  protected readonly task = 'ExtractData'
  protected readonly resultTitle = texts.result

  input = this.add('inputLayers', new LayersField(texts.layers, this.layers('featureLayers').filter(isFree)))
  bounds = this.layer('extent', texts.bounds, {
    from: 'featureLayers',
    shape: 'area',
    isOptional: true,
    nothing: texts.everywhere,
    draws: 'extent',
  })
  _drawExtentBtn = this.bounds.drawButton
  clips = this.add('clip', new CheckField(texts.clips))
  format = this.add('dataFormat', new ChoiceField(texts.format, texts.formats))

  get _toolbar() {
    return this._drawExtentBtn?.toolbar ?? null
  }

  protected override adapt(): void {
    this.clips.isShown = this.bounds.hasAnswer
  }
}

/** Whether the layer's owner allows users to export its records. */
function isFree({ capabilities }: { capabilities: string }): boolean {
  return capabilities.split(',').includes('Extract')
}
