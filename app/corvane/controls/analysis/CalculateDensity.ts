import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ChoiceField from './fields/ChoiceField'
import ColumnField from './fields/ColumnField'
import NumbersField from './fields/NumbersField'
import UnitField from './fields/UnitField'

const texts = analysis.analysisTools.CalculateDensity
const { surface, units } = analysis.analysisTools.form

/** Calculates how much there is per unit of area. */
export default class CalculateDensity extends AnalysisTool {
  protected readonly task = 'CalculateDensity'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('inputLayer', texts.input)
  weight = this.add('field', new ColumnField(texts.weight, this.input, { emptyLabel: texts.allAlike }))
  radius = this.add(
    'radius',
    new NumbersField(texts.radius, { isOptional: true, placeholder: texts.usualRadius }),
  )
  radiusUnits = this.add('radiusUnits', new UnitField(this.radius))
  areaUnits = this.add('areaUnits', new ChoiceField(texts.per, units.areas))
  bounds = this.addLayerField('boundingPolygonLayer', surface.bounds, {
    isOptional: true,
    emptyLabel: surface.everywhere,
    drawType: 'polygon',
  })
  _bndgPolyDrawBtn = this.bounds.drawButton
  classes = this.add('classificationType', new ChoiceField(surface.classes, surface.classTypes))
  count = this.add('numClasses', new NumbersField(surface.count, { value: 10, max: 32, isInteger: true }))
}
