import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ChoiceField from './fields/ChoiceField'
import ColumnField from './fields/ColumnField'
import NumbersField from './fields/NumbersField'
import UnitField from './fields/UnitField'

const texts = analysis.analysisTools.CreateBuffers
const { rings } = analysis.analysisTools.form

/** Draws the areas within certain distances of a layer's features. */
export default class CreateBuffers extends AnalysisTool {
  protected readonly task = 'CreateBuffers'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('inputLayer', texts.input)
  field = this.add('field', new ColumnField(texts.field, this.input, { emptyLabel: texts.sameForAll }))
  distances = this.add(
    'distances',
    new NumbersField(texts.distances, { value: this.visibleDistance, maxCount: 20 }),
  )
  units = this.add('units', new UnitField(this.distances))
  overlaps = this.add('dissolveType', new ChoiceField(texts.overlaps, texts.dissolveTypes))
  rings = this.add('ringType', new ChoiceField(rings.label, rings.types))

  protected override updateFields(): void {
    const isSame = !this.field.value
    this.distances.isShown = this.overlaps.isShown = isSame
    this.rings.isShown = isSame && this.distances.values.length > 1
    // The unit also applies to the values of a field, so show it beside the numbers or the field, whichever is used.
    const distanceField = isSame ? this.distances : this.field
    if (!distanceField.domNode.contains(this.units.domNode))
      distanceField.containerNode.append(this.units.domNode)
  }
}
