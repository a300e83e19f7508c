import analysis from '../../../nls/analysis'
import shapeOf from '../shapeOf'
import ChoiceField from './ChoiceField'
import type LayerField from './LayerField'

const { lengths, areas } = analysis.analysisTools.form.units

/** The unit for the size of lines or areas. Points have no size. */
export default class ShapeUnitField extends ChoiceField {
  constructor(
    label: string,
    private source: LayerField,
  ) {
    super(label, lengths)
    this.own(source.on('change', () => this.#updateUnits()))
    this.#updateUnits()
  }

  #updateUnits(): void {
    const shape = shapeOf(this.source.layer)
    this.setChoices(shape === 'area' ? areas : lengths)
    this.isShown = shape !== 'point'
  }
}
