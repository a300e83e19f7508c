import { translate } from 'toolkit/i18n'
import mergeTexts from 'toolkit/mergeTexts'
import texts from './jsapi.json'

/** The interface's own texts. There is one such record, and what a page changes in it holds for all controls. */
export default mergeTexts(
  translate('corvane/nls/jsapi.json', texts),
  // The analysis tools' own, which those bring along who use them.
  translate('corvane/nls/analysis.json', {}),
) as typeof texts
