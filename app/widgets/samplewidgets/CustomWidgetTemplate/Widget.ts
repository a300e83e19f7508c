import BaseWidget from 'kesto/BaseWidget'
import type texts from './nls/strings.json'

/** The least that a widget's folder holds: copy it, and begin. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-customwidget'
}
