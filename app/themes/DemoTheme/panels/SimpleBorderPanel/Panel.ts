import BaseWidgetPanel, { type PanelOptions } from 'kesto/BaseWidgetPanel'
import './css/style.css'

/** The default panel, with a border in the style's color. */
export default class SimpleBorderPanel extends BaseWidgetPanel {
  constructor(options: PanelOptions) {
    super(options, { baseClass: 'kesto-border-panel' })
  }
}
