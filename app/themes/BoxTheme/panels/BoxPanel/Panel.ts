import type { WidgetElement } from 'kesto/AppConfig'
import BaseWidgetFrame from 'kesto/BaseWidgetFrame'
import BaseWidgetPanel, { type PanelOptions } from 'kesto/BaseWidgetPanel'
import BoxFrame from './BoxFrame'
import './css/style.css'

/** Stands in the box and scrolls; the widgets of a group fold to their titles. */
export default class BoxPanel extends BaseWidgetPanel {
  constructor(options: PanelOptions) {
    super(options, { baseClass: 'box-panel' })
  }

  override createFrame({ label }: WidgetElement): BaseWidgetFrame {
    return this.getAllWidgetConfigs().length === 1 ? new BaseWidgetFrame() : new BoxFrame(label)
  }
}
