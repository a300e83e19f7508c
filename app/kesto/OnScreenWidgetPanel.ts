/*
 * Lays out a panel that opens near its icon, stays where the user puts it, and docks on a phone. A
 * position is first converted to left and top, then copied into the box that every layout starts
 * from, and finally turned into styles; this order matters, because the box ignores right and
 * bottom. Until the user moves or resizes the panel, the box holds the icon's corner and the
 * layout is worked out around it. After that, it holds the panel's own corner, and the layout only
 * keeps the panel within the page.
 */
import type { Position } from './AppConfig'
import type { PanelOptions } from './BaseWidgetPanel'
import MovablePanel, { type Box, keepInside, type Size } from './MovablePanel'
import overlays from './overlays'
import { addToPage, belowHeader, containerOf, movePanel } from './positioning'

/**
 * The backslash keeps the label placeholder as plain text, since there is no label to insert at
 * this point.
 */
const template = `
<section>
  <header class="kesto-panel-title title-normal" data-attach-point="titleNode">
    <h2 class="title-label" data-attach-point="titleLabelNode">\${label}</h2>
    <button type="button" class="foldable-btn fold-down" data-attach-point="foldableNode"></button>
    <button type="button" class="max-btn" data-attach-point="maxNode"></button>
    <button type="button" class="close-btn" data-attach-point="closeNode"></button>
  </header>
  <div class="kesto-panel-content" data-attach-point="containerNode"></div>
</section>`

/**
 * Stands in for a width or height that is missing, zero or not a number.
 */
const defaultSize = { w: 400, h: 410 }

/** The framework's default panel. It opens next to its icon on a desktop, and the panel manager docks it on a phone. */
export default class OnScreenWidgetPanel extends MovablePanel {
  /** The panel's first position and size. The user can't make it smaller than that. */
  _originalBox: Box = { ...defaultSize, l: 0, t: 0 }
  /** The panel's position is calculated from this: its icon's corner and its own size. */
  _positionInfoBox: Box = { ...defaultSize, l: 0, t: 0 }
  /** Whether the user has moved or resized the panel. Then it stays there, as far as the page's size allows. */
  movedByUser = false

  private titleNode = this.attached('titleNode')
  private foldableNode = this.attached('foldableNode')
  private maxNode = this.attached('maxNode')

  constructor(options: PanelOptions) {
    super(options, { template, baseClass: 'kesto-on-screen-widget-panel' })
    this.setUpButtons([
      [this.attached('closeNode'), 'close', () => void this.panelManager.closePanel(this)],
      [this.maxNode, 'maximize', () => this._onMaxBtnClicked()],
      [this.foldableNode, 'fold', () => this._onFoldableNodeClicked()],
    ])
    this.domNode.ariaLabel = this.label ?? ''
  }

  override startup(): void {
    super.startup()
    // Must come before the box is read, which knows only left and top. The original box must in
    // turn be set before the layout, which creates the resize handle with it as the minimum size.
    this._normalizePositionObj(this.position)
    this._originalBox = this.boxOfPosition()
    // The next resize handle gets the new minimum size.
    this.disableResizable()
    this.makePositionInfoBox()
    this._onResponsible(this._getPositionInfo())
  }

  override setPosition(position: Position): void {
    // A new position cancels what the user did, so the panel is placed by its icon again.
    this.movedByUser = false
    this._normalizePositionObj(position)
    this.makePositionInfoBox()
    this._onResponsible(this._getPositionInfo())
  }

  /** Call this after the page or the map has changed its size, or with a new size for the panel. */
  override resize(size?: { w: number; h: number }): void {
    if (size) {
      this.movedByUser = true
      // The corner is read from the page, because the stored position may still be that of the
      // icon and not of the panel.
      this._normalizePositionObj({
        left: this.domNode.offsetLeft,
        top: this.domNode.offsetTop,
        width: size.w,
        height: size.h,
      })
      this.makePositionInfoBox()
    }
    this._onResponsible(this._getPositionInfo())
    // Runs after the layout, when the element already has its new size.
    super.resize()
  }

  makePositionInfoBox(): void {
    // Needed after every change of the position, or the next layout would use the old box.
    this._positionInfoBox = this.boxOfPosition()
  }

  private boxOfPosition(): Box {
    const { width, height, left, top } = this.position
    // A left or top of 0 is kept, but a size of 0 gives way to the default. Text such as a
    // percentage counts as missing.
    return {
      w: finiteOrZero(width) || defaultSize.w,
      h: finiteOrZero(height) || defaultSize.h,
      l: finiteOrZero(left),
      t: finiteOrZero(top),
    }
  }

  /** Converts a position from the right or bottom edge to one from the left and top. */
  _normalizePositionObj(position: Position): void {
    const container = containerOf(this.position)
    const { right, bottom, ...rest } = position
    // With a right of 50 in a container 1000 wide, left becomes 950; boxNextToIcon later shifts a
    // panel 400 wide to 550. If both edges are missing, the result is NaN, which boxOfPosition
    // reads as 0.
    const left = Number.isFinite(position.left) ? position.left : container.offsetWidth - Number(right)
    const top = Number.isFinite(position.top) ? position.top : container.offsetHeight - Number(bottom)
    // The old right and bottom are dropped, as they could contradict the new left and top. A width
    // or height that the new position lacks stays as it was.
    const { right: _right, bottom: _bottom, ...current } = this.position
    this.position = { ...current, ...rest, left, top }
  }

  _getPositionInfo(): { isRunInMobile: true } | { left: number; top: number; width: number; height: number } {
    if (appInfo.isRunInMobile) return { isRunInMobile: true }
    const container = containerOf(this.position)
    const containerSize = { w: container.offsetWidth, h: container.offsetHeight }
    if (this.movedByUser) return keepInside(this._positionInfoBox, containerSize, this.overhang)
    const box = boxNextToIcon(this._positionInfoBox, containerSize, isRTL)
    // The tools are compared in window coordinates, while the box is relative to its container.
    // Only the resulting shift is added to the box.
    const containerBox = container.getBoundingClientRect()
    const { x, y } = overlays.getOffsetFromTools(
      new DOMRect(containerBox.left + box.left, containerBox.top + box.top, box.width, box.height),
    )
    return { ...box, left: box.left + x, top: box.top + y }
  }

  _onResponsible(info: ReturnType<OnScreenWidgetPanel['_getPositionInfo']>): void {
    if ('isRunInMobile' in info) this.layOutOnPhone()
    else this.layOutOnDesktop(info)
  }

  private layOutOnPhone(): void {
    const layout = document.getElementById(kestoConfig.layoutId)!
    movePanel(this, layout, belowHeader(this.panelManager.getPositionOnMobile(this)))
    // A docked panel can't be dragged or resized. Back on a desktop, layOutOnDesktop creates both
    // again.
    this.disableMoveable()
    this.disableResizable()
    this.titleNode.classList.replace('title-normal', 'title-full')
    this.foldableNode.hidden = this.maxNode.hidden = false
    this.showFoldState()
  }

  private layOutOnDesktop({
    left,
    top,
    width,
    height,
  }: {
    left: number
    top: number
    width: number
    height: number
  }): void {
    const mapNode = document.getElementById(kestoConfig.mapId)!
    // The phone layout moves the panel out of the map, so it has to be put back.
    addToPage(this.domNode, mapNode)
    Object.assign(this.domNode.style, {
      position: 'absolute',
      left: `${left}px`,
      top: `${top}px`,
      right: 'auto',
      bottom: 'auto',
      width: `${width}px`,
      height: `${height}px`,
      borderRadius: '',
    })
    this.titleNode.classList.replace('title-full', 'title-normal')
    this.foldableNode.hidden = this.maxNode.hidden = true
    // Runs at every layout, but does nothing while the handle is the same node. The resize handle,
    // too, is created only if there is none.
    this.makeMoveable()
    if (!this.resizeHandle) this.makeResizable()
  }

  protected override get handle(): HTMLElement {
    return this.createHandleNode()
  }

  override onMoveStop(): void {
    super.onMoveStop()
    this.movedByUser = true
    const { offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height } = this.domNode
    // A panel 400 wide at 700 in a container of 1000 extends over the edge by 100. If the page
    // shrinks to 800, keepInside allows a left of up to 400 + 100 = 500.
    this.overhang = Math.max(0, left + width - containerOf(this.position).offsetWidth)
    this._normalizePositionObj({ left, top, width, height })
    this.makePositionInfoBox()
  }

  protected override applySize(size: Size): void {
    this.resize(size)
  }

  createHandleNode(): HTMLElement {
    return this.titleNode
  }

  _onMaxBtnClicked(): void {
    if (!appInfo.isRunInMobile) return
    if (this.windowState === 'maximized') this.panelManager.normalizePanel(this)
    else this.panelManager.maximizePanel(this)
    // Docks the panel again for its new window state, which also updates the fold button.
    this.resize()
  }

  _onFoldableNodeClicked(): void {
    if (!appInfo.isRunInMobile) return
    if (this.windowState === 'minimized') this.panelManager.normalizePanel(this)
    else this.panelManager.minimizePanel(this)
    this.resize()
  }

  private showFoldState(): void {
    // A maximized panel shows the same arrow as a folded one, but still counts as expanded.
    const isNormal = this.windowState === 'normal'
    this.foldableNode.classList.toggle('fold-down', isNormal)
    this.foldableNode.classList.toggle('fold-up', !isNormal)
    this.foldableNode.ariaExpanded = String(this.windowState !== 'minimized')
  }
}

function finiteOrZero(value: number | string | undefined): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0
}

/** Places a panel above or below its icon, wherever there is more room, and never beyond the left or top edge. */
export function boxNextToIcon(anchor: Box, containerSize: { w: number; h: number }, rightToLeft = false) {
  // From right to left, the icon's corner is mirrored: 7 in a container of 1000 becomes 993.
  let left = rightToLeft ? containerSize.w - anchor.l : anchor.l
  // Stays 5 if even the larger side is lower than the panel.
  let top = 5
  const [above, below] = [anchor.t, containerSize.h - anchor.t]
  // With equal room, the panel goes above. For an icon at 700 in a container of 900, a panel 300
  // high gets 700 - 300 - 43 = 357. The test leaves out the 43, so the result can be negative,
  // which the last line turns into 0.
  if (above >= below) {
    if (above >= anchor.h) top = anchor.t - anchor.h - 43
  } else if (below >= anchor.h) top = anchor.t + 43
  if (left + anchor.w > containerSize.w) left -= anchor.w
  return { left: Math.max(0, left), top: Math.max(0, top), width: anchor.w, height: anchor.h }
}
