import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import CheckboxField from './fields/CheckboxField'
import SummaryField from './fields/SummaryField'

const texts = analysis.analysisTools.AggregatePoints

/** Counts points in areas. */
export default class AggregatePoints extends AnalysisTool {
  protected readonly task = 'AggregatePoints'
  protected readonly resultTitle = texts.result

  points = this.addLayerField('pointLayer', texts.points)
  areas = this.addLayerField('polygonLayer', texts.areas)
  keepsEmpty = this.add('keepBoundariesWithNoPoints', new CheckboxField(texts.keepsEmpty, true))
  summaries = this.add('summaryFields', new SummaryField(texts.summaries, this.points))
}
