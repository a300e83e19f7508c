import BaseWidget from 'kesto/BaseWidget'
import type texts from './nls/strings.json'

/** The minimum that a widget needs. Copy this folder to start a new one. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-customwidget'
}
