import type { Position, WidgetElement } from 'kesto/AppConfig'
import BaseWidgetPanel, { type PanelOptions } from 'kesto/BaseWidgetPanel'
import type SidebarController from '../../widgets/SidebarController/Widget'
import TabWidgetFrame from './TabWidgetFrame'
import './css/style.css'

const edgeToEdge: Position = { left: 0, top: 0, right: 0, bottom: 0 }

/** Fills a tab of the sidebar with widgets of equal height, one above the other. */
export default class Panel extends BaseWidgetPanel {
  override moveTopOnActive = false

  constructor(options: PanelOptions) {
    super(options, { baseClass: 'kesto-tab-panel kesto-main-background kesto-panel-content' })
  }

  /** An on-screen panel has no tab, and gets the position that the layout specifies. */
  override setPosition(position: Position, container?: HTMLElement | string): void {
    const [sidebar] = this.widgetManager.getWidgetsByName('SidebarController') as SidebarController[]
    const pane = sidebar?.getPaneOf(this.config.id)
    if (pane) super.setPosition(edgeToEdge, pane)
    else super.setPosition(position, container)
  }

  protected override get showsLabels(): boolean {
    return true
  }

  override createFrame({ label = '' }: WidgetElement): TabWidgetFrame {
    return new TabWidgetFrame({ label })
  }
}
