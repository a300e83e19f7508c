/*
 * Sets up the `SummarizeWithin` task from a layer of areas and a layer to summarize. Both the
 * shape units and the statistics are built from the `summarized` field, so it must be created
 * before them.
 */
import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ShapeUnitField from './fields/ShapeUnitField'
import SummaryField from './fields/SummaryField'

const texts = analysis.analysisTools.SummarizeWithin

/** Calculates how much of a layer is in each area. */
export default class SummarizeWithin extends AnalysisTool {
  protected readonly task = 'SummarizeWithin'
  protected readonly resultTitle = texts.result

  areas = this.addLayerField('sumWithinLayer', texts.areas)
  summarized = this.addLayerField('summaryLayer', texts.things)
  /**
   * Bound to the summarized layer and not to the areas, because it is the former that is being
   * measured.
   */
  size = this.add('shapeUnits', new ShapeUnitField(analysis.analysisTools.form.size, this.summarized))
  summaries = this.add('summaryFields', new SummaryField(texts.summaries, this.summarized))
}
