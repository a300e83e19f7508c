import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ChoiceField from './fields/ChoiceField'
import NumbersField from './fields/NumbersField'
import TravelField from './fields/TravelField'
import UnitField from './fields/UnitField'

const texts = analysis.analysisTools.CreateDriveTimeAreas
const { travel, rings } = analysis.analysisTools.form

/** Draws the areas that can be reached by road. */
export default class CreateDriveTimeAreas extends AnalysisTool {
  protected readonly task = 'CreateDriveTimeAreas'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('inputLayer', texts.input)
  travelMode = this.add('travelMode', new TravelField(travel, this))
  breaks = this.add('breakValues', new NumbersField(texts.breaks, { value: 5, maxCount: 10 }))
  units = this.add('breakUnits', new UnitField(this.breaks, this.travelMode))
  overlaps = this.add('overlapPolicy', new ChoiceField(texts.overlaps, texts.policies))
  rings = this.add('ringType', new ChoiceField(rings.label, rings.types))

  protected override updateFields(): void {
    this.rings.isShown = this.breaks.values.length > 1
  }
}
