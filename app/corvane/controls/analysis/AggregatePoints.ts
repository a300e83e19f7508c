import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import CheckField from './fields/CheckField'
import SummaryField from './fields/SummaryField'

const texts = analysis.analysisTools.AggregatePoints

/** Counts points in areas. */
export default class AggregatePoints extends AnalysisTool {
  protected readonly task = 'AggregatePoints'
  protected readonly resultTitle = texts.result

  points = this.layer('pointLayer', texts.points)
  areas = this.layer('polygonLayer', texts.areas)
  keepsEmpty = this.add('keepBoundariesWithNoPoints', new CheckField(texts.keepsEmpty, true))
  summaries = this.add('summaryFields', new SummaryField(texts.summaries, this.points))
}
