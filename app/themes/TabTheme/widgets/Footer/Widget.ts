/*
 * Renders a single text from `nls` in a footer element, with no behaviour of its own.
 */
import BaseWidget from 'kesto/BaseWidget'
import type texts from './nls/strings.json'
import './css/style.css'

/** The copyright line below the map. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-footer kesto-footer kesto-main-background'
  /**
   * The backslash keeps JavaScript from evaluating the placeholder here, so it stays in the
   * template as text.
   */
  static override templateString = `
    <footer><div class="footer-widget-copyright">\${nls.appCopyright}</div></footer>`
}
