/*
 * Takes two layers and a kind of overlay for the `OverlayLayers` task. Whether the kind is allowed
 * depends on the shapes of both layers, so the check belongs to the field for the kind and reads
 * the layers each time it is called.
 */
import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ChoiceField from './fields/ChoiceField'
import shapeOf from './shapeOf'

const texts = analysis.analysisTools.OverlayLayers

/** Finds what two layers have in common, combines them, or removes one from the other. */
export default class OverlayLayers extends AnalysisTool {
  protected readonly task = 'OverlayLayers'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('inputLayer', texts.input)
  overlay = this.addLayerField('overlayLayer', texts.overlay, { from: 'overlayLayer' })
  kind = this.add('overlayType', new ChoiceField(texts.kind, texts.kinds), () => this.#getProblem())

  #getProblem(): string {
    const shapes = [shapeOf(this.input.layer), shapeOf(this.overlay.layer)]
    // Only `Union` is restricted: a point layer with an area layer gives the message `noAreas`,
    // but any other kind accepts the same pair.
    return this.kind.value === 'Union' && shapes.some((shape) => shape !== 'area') ? texts.noAreas : ''
  }
}
