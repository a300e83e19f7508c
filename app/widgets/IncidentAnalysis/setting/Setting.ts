import IncidentSetting from 'kesto/incident/setting/IncidentSetting'
import usual from '../config.json'

export default class Setting extends IncidentSetting {
  static override usual = usual
}
