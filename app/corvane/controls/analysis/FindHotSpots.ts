import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ColumnField from './fields/ColumnField'
import NumbersField from './fields/NumbersField'
import UnitField from './fields/UnitField'
import shapeOf from './shapeOf'

const texts = analysis.analysisTools.FindHotSpots

/** Finds where high or low values are concentrated more than by chance. */
export default class FindHotSpots extends AnalysisTool {
  protected readonly task = 'FindHotSpots'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('analysisLayer', texts.input)
  value = this.add('analysisField', new ColumnField(texts.value, this.input, { emptyLabel: texts.count }))
  cells = this.addLayerField('aggregationPolygonLayer', texts.cells, {
    isOptional: true,
    emptyLabel: texts.equalCells,
  })
  bounds = this.addLayerField('boundingPolygonLayer', texts.bounds, {
    isOptional: true,
    emptyLabel: texts.wherePoints,
    drawType: 'polygon',
  })
  _boundingDrawBtn = this.bounds.drawButton
  band = this.add(
    'distanceBand',
    new NumbersField(texts.band, { isOptional: true, placeholder: texts.usualBand }),
  )
  units = this.add('units', new UnitField(this.band))

  protected override updateFields(): void {
    const arePoints = shapeOf(this.input.layer) === 'point'
    // The value is optional for points, because they can be counted instead.
    this.value.isOptional = arePoints
    this.cells.isShown = arePoints && !this.value.value
    this.bounds.isShown = this.cells.isShown && !this.cells.layer
  }
}
