import type BaseWidget from 'kesto/BaseWidget'
import BaseWidgetFrame from 'kesto/BaseWidgetFrame'
import type WidgetManager from 'kesto/WidgetManager'
import { foldable, template } from './FoldableSection'

interface Options {
  label?: string
  widgetManager: WidgetManager
}

/** Frames one of several widgets in a panel. Folding it minimizes the widget. */
export default class FoldableWidgetFrame extends foldable(BaseWidgetFrame) {
  declare widgetManager: WidgetManager
  override titleHeight = appInfo.isRunInMobile ? 40 : 30

  constructor(options: Options) {
    super({ template, baseClass: 'foldable-widget-frame' })
    Object.assign(this, options)
    this.titleLabelNode.ariaLevel = '3'
    this.containerNode.tabIndex = 0
    this.createFoldableBtn()
  }

  override setWidget(widget: BaseWidget): void {
    super.setWidget(widget)
    this.setTitleLabel(widget.label)
  }

  override onFoldableNodeClick(): void {
    const wasFolded = this.folded
    super.onFoldableNodeClick()
    if (!this.widget || this.folded === wasFolded) return
    if (this.folded) this.widgetManager.minimizeWidget(this.widget)
    else this.widgetManager.maximizeWidget(this.widget)
  }
}
