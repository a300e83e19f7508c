import { latitudeNames, longitudeNames } from 'rules/places/table'
import config from './config.json'

export default { ...config, latFields: latitudeNames, longFields: longitudeNames }
