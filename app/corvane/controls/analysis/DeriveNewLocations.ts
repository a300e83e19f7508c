import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import ConditionsField from './fields/ConditionsField'

const texts = analysis.analysisTools.DeriveNewLocations

/** Creates new features from the parts of a layer that meet all conditions. */
export default class DeriveNewLocations extends AnalysisTool {
  protected readonly task = 'DeriveNewLocations'
  protected readonly resultTitle = texts.result

  input = this.addLayerField('analysisLayer', texts.input)
  conditions = this.add(
    'expressions',
    new ConditionsField(texts.conditions, this.input, this.getLayers('inputLayers'), false),
  )
}
