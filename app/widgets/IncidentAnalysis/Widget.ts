import IncidentWidget from 'kesto/incident/IncidentWidget'
import { analysis } from 'kesto/incident/WidgetVariant'
import defaults from './config.json'

/** Analyzes what is around an incident. */
export default class Widget extends IncidentWidget {
  static override baseClass = 'kesto-widget-IMT'
  static override variant = analysis
  static override defaults = defaults
}
