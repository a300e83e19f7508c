/*
 * Gathers the parameters of the `InterpolatePoints` task: the measured points with the field that
 * holds the value, an optional boundary, optional places to predict, and the division into
 * classes. The list of value fields depends on the layer in `input`, so that field is created
 * first. The draw buttons of the two optional layers are also kept as properties of the tool.
 */
import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ChoiceField from './fields/ChoiceField'
import ColumnField from './fields/ColumnField'
import NumbersField from './fields/NumbersField'

const texts = analysis.analysisTools.InterpolatePoints
const { surface } = analysis.analysisTools.form

/** Estimates a value between the locations where it was measured. */
export default class InterpolatePoints extends AnalysisTool {
  protected readonly task = 'InterpolatePoints'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('inputLayer', texts.input)
  /**
   * Offers numeric fields only, and selects one by itself if the layer has exactly one.
   */
  value = this.add('field', new ColumnField(texts.value, this.input))
  /**
   * Can stay empty, in which case the list shows the label `surface.everywhere`.
   */
  bounds = this.addLayerField('boundingPolygonLayer', surface.bounds, {
    isOptional: true,
    emptyLabel: surface.everywhere,
    drawType: 'polygon',
  })
  _bndgPolyDrawBtn = this.bounds.drawButton
  predictionPoints = this.addLayerField('predictAtPointLayer', texts.places, {
    isOptional: true,
    drawType: 'points',
  })
  _predictPointDrawBtn = this.predictionPoints.drawButton
  classes = this.add('classificationType', new ChoiceField(surface.classes, surface.classTypes))
  /**
   * Starts with 10 classes, in whole numbers up to 32.
   */
  count = this.add('numClasses', new NumbersField(surface.count, { value: 10, max: 32, isInteger: true }))
}
