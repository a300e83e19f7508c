import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ConditionsField from './fields/ConditionsField'

const texts = analysis.analysisTools.FindExistingLocations

/** Finds the records of a layer that meet conditions. */
export default class FindExistingLocations extends AnalysisTool {
  protected readonly task = 'FindExistingLocations'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('analysisLayer', texts.input)
  conditions = this.add(
    'expressions',
    new ConditionsField(texts.conditions, this.input, this.getLayers('inputLayers'), true),
  )
}
