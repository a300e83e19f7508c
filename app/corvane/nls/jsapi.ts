import { translate } from 'toolkit/i18n'
import mergeTexts from 'toolkit/mergeTexts'
import texts from './jsapi.json'

/** The texts of the map interface. All controls share this record, so changes to it apply to all of them. */
export default mergeTexts(
  translate('corvane/nls/jsapi.json', texts),
  // Only the translations: the analysis tools load their English texts themselves.
  translate('corvane/nls/analysis.json', {}),
) as typeof texts
