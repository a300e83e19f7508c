import IncidentSetting from 'kesto/incident/setting/IncidentSetting'
import defaults from '../config.json'

export default class Setting extends IncidentSetting {
  static override defaults = defaults
}
