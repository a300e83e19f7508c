import { latitudes, longitudes } from 'rules/places/table'
import config from './config.json'

/** What holds where a configuration says nothing. */
export default { ...config, latFields: latitudes, longFields: longitudes }
