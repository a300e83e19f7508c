/*
 * Collects the input of the `FindSimilarLocations` task: a layer, a selection of its features, a
 * layer to search and the fields to compare. The selection follows `input`, while the comparison
 * fields depend on both layers. For that reason the two layer fields are created before the fields
 * that receive them.
 */
import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ChoiceField from './fields/ChoiceField'
import ColumnsField from './fields/ColumnsField'
import NumbersField from './fields/NumbersField'
import SelectionField from './fields/SelectionField'

const texts = analysis.analysisTools.FindSimilarLocations

/** Ranks features by how similar they are to selected ones. */
export default class FindSimilarLocations extends AnalysisTool {
  protected readonly task = 'FindSimilarLocations'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('inputLayer', texts.input)
  selectedFeatures = this.add('inputQuery', new SelectionField(texts.chosen, this.input, this))
  _selectBtn = this.selectedFeatures.selectButton
  /**
   * Starts with the first of the `searchLayers`; if there are none, the initial value is
   * undefined.
   */
  search = this.addLayerField('searchLayer', texts.search, { value: this.getLayers('searchLayers')[0] })
  /**
   * Offers the numeric fields of the search layer whose names also occur in the input layer.
   */
  fields = this.add('analysisFields', new ColumnsField(texts.fields, this.search, { sharedWith: this.input }))
  order = this.add('returnMost', new ChoiceField(texts.order, texts.orders))
  count = this.add(
    'numberOfResults',
    new NumbersField(texts.count, { value: 10, isInteger: true, isOptional: true }),
  )

  /**
   * Gives null instead of undefined while the selection has no layer.
   */
  get selectionLayer() {
    return this.selectedFeatures.layer ?? null
  }
}
