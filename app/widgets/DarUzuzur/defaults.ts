import { latitudes, longitudes } from 'rules/places/table'
import config from './config.json'

export default { ...config, latFields: latitudes, longFields: longitudes }
