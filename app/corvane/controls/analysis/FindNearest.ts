/*
 * Sets up the parameters of the `FindNearest` analysis task: two layers, a way to measure, and
 * limits on how many features are found and how far away. Each initializer adds a field under the
 * name of a task parameter and keeps it as a property. They run from top to bottom, so a field
 * that is built from others has to come after them.
 */
import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import NumbersField from './fields/NumbersField'
import TravelField from './fields/TravelField'
import UnitField from './fields/UnitField'

const texts = analysis.analysisTools.FindNearest
const { measured } = analysis.analysisTools.form

/** Finds the nearest features of another layer for each feature. */
export default class FindNearest extends AnalysisTool {
  protected readonly task = 'FindNearest'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('analysisLayer', texts.places)
  near = this.addLayerField('nearLayer', texts.near)
  measurementType = this.add('measurementType', new TravelField(measured, this, true))
  count = this.add('maxCount', new NumbersField(texts.count, { value: 1, max: 100, isInteger: true }))
  cutoff = this.add(
    'searchCutoff',
    new NumbersField(texts.cutoff, { isOptional: true, placeholder: texts.any }),
  )
  /**
   * Reads `cutoff` and `measurementType` while it is being built, so moving it above either one
   * would pass undefined.
   */
  units = this.add('units', new UnitField(this.cutoff, this.measurementType))
}
