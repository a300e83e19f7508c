import type { WidgetElement } from 'kesto/AppConfig'
import BaseWidgetFrame from 'kesto/BaseWidgetFrame'
import BaseWidgetPanel, { type PanelOptions } from 'kesto/BaseWidgetPanel'
import BoxFrame from './BoxFrame'
import './css/style.css'

/** A scrollable panel inside the box. The widgets of a group can be folded to their titles. */
export default class BoxPanel extends BaseWidgetPanel {
  constructor(options: PanelOptions) {
    super(options, { baseClass: 'box-panel' })
  }

  override createFrame({ label }: WidgetElement): BaseWidgetFrame {
    return this.getAllWidgetConfigs().length === 1 ? new BaseWidgetFrame() : new BoxFrame(label)
  }
}
