import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import NumbersField from './fields/NumbersField'
import ShapeUnitField from './fields/ShapeUnitField'
import SummaryField from './fields/SummaryField'
import TravelField from './fields/TravelField'
import UnitField from './fields/UnitField'

const texts = analysis.analysisTools.SummarizeNearby
const { measured, size } = analysis.analysisTools.form

/** Calculates how much of a layer is near each feature. */
export default class SummarizeNearby extends AnalysisTool {
  protected readonly task = 'SummarizeNearby'
  protected readonly resultTitle = texts.result

  places = this.layer('sumNearbyLayer', texts.places)
  things = this.layer('summaryLayer', texts.things)
  measured = this.add('nearType', new TravelField(measured, this, true))
  distances = this.add('distances', new NumbersField(texts.distances, { value: this.seenDistance, most: 10 }))
  units = this.add('units', new UnitField(this.distances, this.measured))
  size = this.add('shapeUnits', new ShapeUnitField(size, this.things))
  summaries = this.add('summaryFields', new SummaryField(texts.summaries, this.things))
}
