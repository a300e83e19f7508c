import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import CheckField from './fields/CheckField'
import ColumnsField from './fields/ColumnsField'
import SummaryField from './fields/SummaryField'

const texts = analysis.analysisTools.DissolveBoundaries

/** Merges areas that touch, or that have the same values. */
export default class DissolveBoundaries extends AnalysisTool {
  protected readonly task = 'DissolveBoundaries'
  protected readonly resultTitle = texts.result

  input = this.layer('inputLayer', texts.input)
  fields = this.add(
    'dissolveFields',
    new ColumnsField(texts.fields, this.input, { isOptional: true, kinds: ['string', 'number'] }),
  )
  areMany = this.add('multiPartFeatures', new CheckField(texts.areMany))
  summaries = this.add('summaryFields', new SummaryField(texts.summaries, this.input))

  protected override adapt(): void {
    this.areMany.isShown = this.fields.chosen.length > 0
  }
}
