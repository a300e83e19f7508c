/*
 * Takes two layers for the `MergeLayers` task and requires them to have the same shape. The
 * comparison is used twice: to choose the initial second layer, and as the rule of its field.
 */
import type FeatureLayer from '../../layers/FeatureLayer'
import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import shapeOf from './shapeOf'

const texts = analysis.analysisTools.MergeLayers

/** Combines the records of two layers in a new one. */
export default class MergeLayers extends AnalysisTool {
  protected readonly task = 'MergeLayers'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('inputLayer', texts.input)
  other = this.addLayerField('mergeLayer', texts.other, {
    value: this.getLayers('mergeLayers').find(
      (layer) => layer !== this.input.layer && this.#hasSameShape(layer),
    ),
    // Reads both layers when it is called, so it takes later selections into account.
    rule: () => (this.#hasSameShape(this.other.layer) ? '' : texts.otherKind),
  })

  #hasSameShape(layer?: FeatureLayer): boolean {
    return shapeOf(layer) === shapeOf(this.input.layer)
  }
}
