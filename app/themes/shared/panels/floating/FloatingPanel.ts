import { pauseTools } from 'corvane/map/takeClicks'
import type { ConfigElement, Position } from 'kesto/AppConfig'
import type { PanelOptions } from 'kesto/BaseWidgetPanel'
import MovablePanel, { type Box, keepInside, type Size } from 'kesto/MovablePanel'
import { containerOf, movePanel } from 'kesto/positioning'
import labelPanelButton from 'kesto/utils/labelPanelButton'
import showIcon from 'kesto/utils/showIcon'
import { stripHTML } from 'toolkit/html'
import { animateFrom, endAnimation } from '../boxAnimation'
import './css/style.css'

const template = `
<section>
  <header class="title kesto-panel-title" data-attach-point="titleNode">
    <button type="button" class="widget-icon" data-attach-point="iconNode" disabled>
      <img alt="" data-attach-point="imageNode">
    </button>
    <h2 class="title-label" data-attach-point="titleLabelNode"></h2>
    <button type="button" class="min-btn" data-attach-point="minNode"></button>
    <button type="button" class="max-btn" data-attach-point="maxNode" hidden></button>
    <button type="button" class="close-btn" data-attach-point="closeNode"></button>
  </header>
  <div class="kesto-panel-content" data-attach-point="containerNode"></div>
</section>`

/** For this many milliseconds after a drag, a click belongs to the drag and doesn't unfold the panel. */
const dragClickDelay = 100

export interface FloatingPanelParts {
  baseClass: string
  /** The panel's default and smallest size, unless its position specifies one. */
  size: Size
  /** The width and height of the icon that it folds to. */
  foldedSize: number
}

/**
 * Floats over the map, and folds to its icon. On a desktop, the user can move it by its title and resize it by its
 * corner. On a phone, the theme positions it. `position` is always the one on a desktop.
 */
export default abstract class FloatingPanel extends MovablePanel {
  _originalBox: Size
  /** Whether the user is dragging it, or just was. */
  moving = false
  /** Whether its tools are suspended while it is folded on a phone. Otherwise, the user has folded it to use them. */
  protected isSuspended = false
  #wasOnPhone = appInfo.isRunInMobile
  #foldedSize: number

  protected titleNode = this.attached('titleNode')
  protected titleLabelNode = this.attached('titleLabelNode')
  protected iconNode = this.attached<HTMLButtonElement>('iconNode')
  protected minNode = this.attached('minNode')
  protected maxNode = this.attached('maxNode')
  protected closeNode = this.attached('closeNode')

  constructor(options: PanelOptions, { baseClass, size, foldedSize }: FloatingPanelParts) {
    const animation = { openAnimation: 'fadeIn', closeAnimation: 'fadeOut', animationDuration: 400 }
    super({ ...animation, ...options }, { template, baseClass: `kesto-floating-panel ${baseClass}` })
    const { width, height } = this.position
    this._originalBox = { w: Number(width) || size.w, h: Number(height) || size.h }
    this.#foldedSize = foldedSize
    this.makeResizable()
    this.showTitle()
    this.setUpButtons([
      [this.closeNode, 'close', () => void this.panelManager.closePanel(this)],
      [this.maxNode, 'maximize', () => this._onMaxNodeClick()],
      [this.minNode, 'fold', () => this._onMinNodeClick()],
    ])
    this.listen(this.iconNode, 'click', () => {
      if (!this.moving) this.panelManager.normalizePanel(this)
    })
  }

  /** The panel's position on a phone, in pixels within its container. */
  protected abstract getPhonePosition(available: Size): Position

  protected override get handle(): HTMLElement | undefined {
    if (this.windowState === 'minimized') return this.iconNode
    return appInfo.isRunInMobile ? undefined : this.titleNode
  }

  private showTitle(): void {
    const label = stripHTML(this.config.label ?? '')
    this.domNode.ariaLabel = this.titleLabelNode.textContent = this.titleLabelNode.title = label
    this.iconNode.title = this.iconNode.ariaLabel = label
    showIcon(this.attached<HTMLImageElement>('imageNode'), this.config.icon)
  }

  override startup(): void {
    super.startup()
    this.panelManager.normalizePanel(this)
  }

  override updateConfig(element: ConfigElement): void {
    super.updateConfig(element)
    this.showTitle()
  }

  // Position and size

  override setPosition(position: Position): void {
    this.position = position
    this.overhang = 0
    this.resize()
  }

  /**
   * Applies the given parts of a box. Without one, moves the panel back into view after the page or map was resized.
   */
  override resize(box?: Partial<Box>): void {
    if (box) this.applyBox(box)
    const { isRunInMobile } = appInfo
    if (this.#wasOnPhone && !isRunInMobile && this.windowState === 'maximized') this.setWindowState('normal')
    this.#wasOnPhone = isRunInMobile
    this.updateLayout()
    super.resize()
  }

  private applyBox({ l, t, w, h }: Partial<Box>): void {
    const current = this.box
    this.position = {
      ...this.position,
      left: l ?? current.l,
      top: t ?? current.t,
      width: w || current.w,
      height: h || current.h,
    }
  }

  private updateLayout(): void {
    endAnimation(this.domNode)
    const isFolded = this.windowState === 'minimized'
    movePanel(this, containerOf(this.position), isFolded ? this.getFoldedPosition() : this.getOpenPosition())
    // The content keeps its size while the panel around it folds.
    if (!isFolded) {
      this.domNode.style.setProperty('--open-width', `${this.domNode.offsetWidth}px`)
      this.domNode.style.setProperty('--open-height', `${this.domNode.offsetHeight}px`)
    }
    // A folded panel leaves the map's clicks to other tools. On a phone, though, users have to fold it to draw.
    const isPaused = isFolded && (this.isSuspended || !appInfo.isRunInMobile)
    if (this.map) pauseTools(this.map, this.domNode, isPaused)
    this.makeMoveable()
    this.resizeHandle!.domNode.hidden = appInfo.isRunInMobile || isFolded
  }

  private getOpenPosition(): Position {
    const { availableArea } = this
    if (appInfo.isRunInMobile) return this.getPhonePosition(availableArea)
    const { left, top, width, height } = this.position
    const w = Math.min(availableArea.w, Number(width) || this._originalBox.w)
    const h = Math.min(availableArea.h, Number(height) || this._originalBox.h)
    return this.clamp({ l: Number(left) || 0, t: Number(top) || 0, w, h }, this.overhang)
  }

  private clamp({ l, t, ...size }: Box, overhang = 0): Position {
    const { availableArea } = this
    const position = keepInside(
      { l: l - availableArea.l, t: t - availableArea.t, ...size },
      availableArea,
      overhang,
    )
    return { ...position, left: position.left + availableArea.l, top: position.top + availableArea.t }
  }

  /** Where the icon appears when the panel is folded. */
  protected get foldedCorner(): { l: number; t: number } {
    return this.box
  }

  /** A folded panel stays where it is, or where it was dragged to. */
  private getFoldedPosition(): Position {
    const { l, t } = this.domNode.offsetWidth > this.#foldedSize ? this.foldedCorner : this.box
    return this.clamp({ l: Math.max(0, l), t, w: this.#foldedSize, h: this.#foldedSize })
  }

  /** The panel's current box. `l` is measured from the leading side. */
  private get box(): Box {
    const { offsetLeft, offsetTop: t, offsetWidth: w, offsetHeight: h } = this.domNode
    return { l: isRTL ? containerOf(this.position).clientWidth - offsetLeft - w : offsetLeft, t, w, h }
  }

  // Window states

  override setWindowState(windowState: FloatingPanel['windowState']): void {
    super.setWindowState(windowState)
    this.isSuspended = false
    const isFolded = windowState === 'minimized'
    const hadFocus = this.domNode.contains(document.activeElement)
    this.domNode.classList.toggle('minimized', isFolded)
    this.domNode.classList.toggle('maximized', windowState === 'maximized')
    this.iconNode.disabled = !isFolded
    labelPanelButton(this.maxNode, windowState === 'maximized' ? 'restore' : 'maximize')
    if (hadFocus && isFolded) this.iconNode.focus()
    else if (hadFocus && !this.domNode.contains(document.activeElement)) this.minNode.focus()
  }

  override onNormalize(): void {
    super.onNormalize()
    this.applyWindowState()
  }

  override onMinimize(): void {
    super.onMinimize()
    this.applyWindowState()
  }

  override onMaximize(): void {
    super.onMaximize()
    this.applyWindowState()
  }

  /** Applies the position of the new state at once, and animates the change. */
  private applyWindowState(): void {
    const { offsetTop: top, offsetWidth: width, offsetHeight: height } = this.domNode
    this.resize()
    if (width) animateFrom(this.domNode, { top, width, height }, this.animationDuration)
  }

  _onMinNodeClick(): void {
    this.panelManager.minimizePanel(this)
  }

  _onMaxNodeClick(): void {
    if (this.windowState === 'maximized') this.panelManager.normalizePanel(this)
    else this.panelManager.maximizePanel(this)
  }

  // Moving

  protected override applySize(size: Size): void {
    this.resize(size)
  }

  override onMoveStart(): void {
    super.onMoveStart()
    this.moving = true
  }

  override onMoveStop(): void {
    super.onMoveStop()
    setTimeout(() => (this.moving = false), dragClickDelay)
    const { l, t, w } = this.box
    // On a phone, only the folded panel can be moved, which doesn't affect its position on a desktop.
    if (!appInfo.isRunInMobile) this.position = { ...this.position, left: l, top: t }
    this.overhang = Math.max(0, l + w - containerOf(this.position).clientWidth)
    this.updateLayout()
  }
}
