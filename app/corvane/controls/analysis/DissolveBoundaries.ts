import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import CheckboxField from './fields/CheckboxField'
import ColumnsField from './fields/ColumnsField'
import SummaryField from './fields/SummaryField'

const texts = analysis.analysisTools.DissolveBoundaries

/** Merges areas that touch, or that have the same values. */
export default class DissolveBoundaries extends AnalysisTool {
  protected readonly task = 'DissolveBoundaries'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('inputLayer', texts.input)
  fields = this.add(
    'dissolveFields',
    new ColumnsField(texts.fields, this.input, { isOptional: true, kinds: ['string', 'number'] }),
  )
  multipart = this.add('multiPartFeatures', new CheckboxField(texts.areMany))
  summaries = this.add('summaryFields', new SummaryField(texts.summaries, this.input))

  protected override updateFields(): void {
    this.multipart.isShown = this.fields.selected.length > 0
  }
}
