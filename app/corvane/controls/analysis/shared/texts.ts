import analysis from '../../../nls/analysis'
import jsapi from '../../../nls/jsapi'

function merge() {
  const { common, analysisTools, analysisMsgCodes, browseLayersDlg, driveTimes } = analysis
  return {
    ...jsapi.common,
    ...common,
    ...analysisTools,
    ...analysisMsgCodes,
    ...browseLayersDlg,
    ...driveTimes,
  }
}

export type AnalysisTexts = ReturnType<typeof merge>

let merged: AnalysisTexts | undefined

/** All texts of the tools in one object. On a page in another language, they are already translated. */
export default function getAnalysisTexts(): AnalysisTexts {
  merged ??= merge()
  return merged
}
