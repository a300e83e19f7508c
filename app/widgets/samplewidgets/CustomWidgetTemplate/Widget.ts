import BaseWidget from 'kesto/BaseWidget'

/** The least that a widget's folder holds: copy it, and begin. */
export default class Widget extends BaseWidget {
  static override baseClass = 'kesto-widget-customwidget'
}
