import { translate } from 'toolkit/i18n'
import texts from './weather.json'

/** Descriptions of the weather, by the codes of weather services. */
export default translate('kesto/nls/weather.json', texts) as Record<string, string>
