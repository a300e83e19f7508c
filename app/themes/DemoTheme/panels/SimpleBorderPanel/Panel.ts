import BaseWidgetPanel, { type PanelOptions } from 'kesto/BaseWidgetPanel'
import './css/style.css'

/** The plain panel with a line around it in the style's colour. */
export default class SimpleBorderPanel extends BaseWidgetPanel {
  constructor(options: PanelOptions) {
    super(options, { baseClass: 'kesto-border-panel' })
  }
}
