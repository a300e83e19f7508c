import { translate } from 'toolkit/i18n'
import texts from './analysis.json'

/** Texts of the analysis tools, which only those who open one load; else they are like the interface's others. */
export default translate('corvane/nls/analysis.json', texts)
