/*
 * Sets up the `SummarizeNearby` task: which layer to summarize, how far around each place, and
 * which statistics to calculate. Two chains of fields depend on each other: the units follow the
 * distances and the way of measuring, while the shape units and statistics follow the summarized
 * layer. Each chain is created in that order.
 */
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

  input = this.addLayerField('sumNearbyLayer', texts.places)
  summarized = this.addLayerField('summaryLayer', texts.things)
  measurementType = this.add('nearType', new TravelField(measured, this, true))
  distances = this.add(
    'distances',
    new NumbersField(texts.distances, { value: this.visibleDistance, maxCount: 10 }),
  )
  units = this.add('units', new UnitField(this.distances, this.measurementType))
  /**
   * The bare `size` is the text from the module's constant, not the property that is being
   * initialized.
   */
  size = this.add('shapeUnits', new ShapeUnitField(size, this.summarized))
  summaries = this.add('summaryFields', new SummaryField(texts.summaries, this.summarized))
}
