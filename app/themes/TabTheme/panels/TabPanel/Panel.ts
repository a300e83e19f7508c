import type { Position, WidgetElement } from 'kesto/AppConfig'
import BaseWidgetPanel, { type PanelOptions } from 'kesto/BaseWidgetPanel'
import type SidebarController from '../../widgets/SidebarController/Widget'
import TabWidgetFrame from './TabWidgetFrame'
import './css/style.css'

const filling: Position = { left: 0, top: 0, right: 0, bottom: 0 }

/** Fills a tab of the sidebar with widgets one above the other, all equally high. */
export default class Panel extends BaseWidgetPanel {
  override moveTopOnActive = false

  constructor(options: PanelOptions) {
    super(options, { baseClass: 'kesto-tab-panel kesto-main-background kesto-panel-content' })
  }

  /** On the screen, where no tab is its own, it stands where the layout has it. */
  override setPosition(position: Position, container?: HTMLElement | string): void {
    const [sidebar] = this.widgetManager.getWidgetsByName('SidebarController') as SidebarController[]
    const pane = sidebar?.getPaneOf(this.config.id)
    if (pane) super.setPosition(filling, pane)
    else super.setPosition(position, container)
  }

  protected override get tellsNames(): boolean {
    return true
  }

  override createFrame({ label = '' }: WidgetElement): TabWidgetFrame {
    return new TabWidgetFrame({ label })
  }
}
