import type FeatureLayer from '../../layers/FeatureLayer'
import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import shapeOf from './shapeOf'

const texts = analysis.analysisTools.MergeLayers

/** Combines the records of two layers in a new one. */
export default class MergeLayers extends AnalysisTool {
  protected readonly task = 'MergeLayers'
  protected readonly resultTitle = texts.result

  input = this.layer('inputLayer', texts.input)
  other = this.layer('mergeLayer', texts.other, {
    value: this.layers('mergeLayers').find((layer) => layer !== this.input.layer && this.#fits(layer)),
    rule: () => (this.#fits(this.other.layer) ? '' : texts.otherKind),
  })

  #fits(layer?: FeatureLayer): boolean {
    return shapeOf(layer) === shapeOf(this.input.layer)
  }
}
