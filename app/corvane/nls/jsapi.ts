import { translate } from 'toolkit/i18n'
import texts from './jsapi.json'

/** The interface's own texts. There is one such record, and what a page changes in it holds for all controls. */
export default translate('corvane/nls/jsapi.json', texts)
