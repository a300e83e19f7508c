import { translate } from 'toolkit/i18n'
import texts from './analysis.json'

/** The texts of the analysis tools, which load with such a tool. Otherwise, they work like those in `jsapi`. */
export default translate('corvane/nls/analysis.json', texts)
