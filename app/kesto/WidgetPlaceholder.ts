import Control from 'toolkit/Control'
import type { Position } from './AppConfig'
import { getPositionStyle } from './utils/position'

const template = `<div class="kesto-widget-placeholder"><div class="inner" data-attach-point="inner"></div></div>`

/** The numbered slot of an element without a widget, shown only in the builder. */
export default class WidgetPlaceholder extends Control {
  configId: string
  index = 0
  private inner = this.attached('inner')

  constructor({ index, configId }: { index: number; configId: string }) {
    super({ template })
    this.configId = configId
    this.domNode.title = String(kestoNls.widgetPlaceholderTooltip)
    this.setIndex(index)
  }

  setIndex(index: number): void {
    this.index = index
    this.inner.textContent = String(index)
  }

  moveTo(position: Position): void {
    const { width: _width, height: _height, ...style } = getPositionStyle(position)
    Object.assign(this.domNode.style, style)
  }
}
