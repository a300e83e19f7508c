import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ChoiceField from './fields/ChoiceField'
import ColumnField from './fields/ColumnField'
import NumbersField from './fields/NumbersField'
import TravelField from './fields/TravelField'
import UnitField from './fields/UnitField'

const texts = analysis.analysisTools.ChooseBestFacilities
const { travel } = analysis.analysisTools.form
const facilityOptions = { from: 'featureLayers', shape: 'point', isOptional: true } as const

/** Selects the possible facilities that serve people best. */
export default class ChooseBestFacilities extends AnalysisTool {
  protected readonly task = 'ChooseBestFacilities'
  protected readonly resultTitle = texts.result

  goal = this.add('goal', new ChoiceField(texts.goal, texts.goals))
  demand = this.addLayerField('demandLocationLayer', texts.demand)
  weight = this.add('demandField', new ColumnField(texts.weight, this.demand, { emptyLabel: texts.allAlike }))
  existing = this.addLayerField('requiredFacilitiesLayer', texts.existing, facilityOptions)
  candidates = this.addLayerField('candidateFacilitiesLayer', texts.candidates, facilityOptions)
  count = this.add('candidateCount', new NumbersField(texts.count, { value: 1, max: 200, isInteger: true }))
  travelMode = this.add('travelMode', new TravelField(travel, this))
  range = this.add('maxTravelRange', new NumbersField(texts.range, { placeholder: texts.anyRange }))
  rangeUnits = this.add('maxTravelRangeUnits', new UnitField(this.range, this.travelMode))

  protected override updateFields(): void {
    const addsFacilities = this.goal.value !== 'Allocate'
    this.candidates.isShown = this.count.isShown = addsFacilities
    this.existing.isOptional = addsFacilities
    this.candidates.isOptional = !addsFacilities
    this.range.isOptional = this.goal.value !== 'MaximizeCoverage'
  }
}
