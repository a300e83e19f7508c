import type { Position } from 'kesto/AppConfig'
import type { PanelOptions } from 'kesto/BaseWidgetPanel'
import DockedPanel from 'themes/shared/panels/docked/DockedPanel'
import './css/style.css'

const template = `
<section>
  <div class="kesto-container" data-attach-point="containerNode">
    <p class="empty-tip">\${nls.emptyDocablePanelTip}</p>
  </div>
  <button type="button" class="bar" data-attach-point="barNode"></button>
</section>`

/** A panel at the page's leading edge. On a phone, it takes most of the width, and the map the rest. */
export default class LDockablePanel extends DockedPanel {
  maxWidth = toWidth(this.position)

  constructor(options: PanelOptions) {
    super(options, { template, baseClass: 'kesto-ldockable-panel' })
  }

  override startup(): void {
    if (this.config.widgets?.length !== 0) this.containerNode.replaceChildren()
    super.startup()
  }

  override setPosition(position: Position): void {
    this.maxWidth = toWidth(position)
    super.setPosition(position)
    if (this.started) this.resize()
  }

  /** Width and position depend only on the panel's state, no matter how often a phone is rotated. */
  override resize(): void {
    const limit = appInfo.isRunInMobile ? 0.8 * this.layout.clientWidth : this.maxWidth
    const width = Math.min(this.maxWidth, limit)
    const left = this.windowState === 'minimized' ? -width : 0
    this.position = { ...this.position, left, width, right: undefined }
    this.dock(this.position)
    super.resize()
    if (this.state !== 'closed') this.makeRoom()
  }

  protected makeRoom(): void {
    const { left, width } = this.position
    this.moveMap('left', this.state === 'closed' ? 0 : Number(left) + Number(width))
  }

  override onOpen(): void {
    super.onOpen()
    if (this.maxWidth) this.panelManager.maximizePanel(this)
    else this.panelManager.minimizePanel(this)
  }

  override onMaximize(): void {
    this.resize()
  }

  override onMinimize(): void {
    this.resize()
  }

  _onBarClick(): void {
    if (this.windowState === 'maximized') this.panelManager.minimizePanel(this)
    else this.panelManager.maximizePanel(this)
  }
}

function toWidth({ width = 360 }: Position): number {
  return Number(width) || 0
}
