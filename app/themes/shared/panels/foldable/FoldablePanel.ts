import type { ConfigElement, WidgetElement } from 'kesto/AppConfig'
import type { LifeState, WindowState } from 'kesto/BaseWidget'
import BaseWidgetFrame from 'kesto/BaseWidgetFrame'
import BaseWidgetPanel, { type PanelOptions } from 'kesto/BaseWidgetPanel'
import { corners, type PhonePosition } from 'kesto/PanelManager'
import { belowHeader, movePanel } from 'kesto/positioning'
import labelPanelButton from 'kesto/utils/labelPanelButton'
import { animateFrom, endAnimation } from '../boxAnimation'
import { foldable, template } from './FoldableSection'
import FoldableWidgetFrame from './FoldableWidgetFrame'
import './css/style.css'

/**
 * The smallest usable height of a widget with its title, in pixels. It fits a row of images with names, for example.
 */
const [minFrameHeight, minPhoneFrameHeight] = [160, 240]

/** Floats over the map, folds to its title bar, and shows the widgets of a group one above the other. */
export default class FoldablePanel extends foldable(BaseWidgetPanel) {
  closeNode?: HTMLButtonElement
  maxNode?: HTMLButtonElement

  constructor(options: PanelOptions) {
    const animation = { openAnimation: 'fadeIn', closeAnimation: 'fadeOut', animationDuration: 500 }
    super({ ...animation, ...options }, { template, baseClass: 'kesto-foldable-panel' })
  }

  override startup(): void {
    this.titleHeight = 35
    super.startup()
    this.titleNode.classList.add('kesto-panel-title')
    this.closeNode = this.addTitleButton('close-btn', () => void this.panelManager.closePanel(this))
    this.maxNode = this.addTitleButton('max-btn', () => this.onMaxNodeClick())
    labelPanelButton(this.closeNode, 'close')
    this.createFoldableBtn()
    this.panelManager.normalizePanel(this)
  }

  // Position and size

  getPanelPosition(): PhonePosition {
    if (appInfo.isRunInMobile) return belowHeader(this.panelManager.getPositionOnMobile(this))
    const position = { width: 360, top: 0, bottom: 0, ...this.position, height: 'auto' }
    if (this.windowState !== 'minimized')
      return { ...position, borderRadiusStyle: corners('TopLeft', 'TopRight', 'BottomLeft', 'BottomRight') }
    const bar = { bottom: 'auto', height: this.titleHeight }
    return { ...position, ...bar, borderRadiusStyle: corners('TopLeft', 'TopRight') }
  }

  protected getContainer(): HTMLElement {
    return document.getElementById(appInfo.isRunInMobile ? kestoConfig.layoutId : kestoConfig.mapId)!
  }

  override setPosition(...args: Parameters<BaseWidgetPanel['setPosition']>): void {
    super.setPosition(...args)
    // The position of an open panel also depends on its state.
    if (this.started) this.resize()
  }

  override resize(): void {
    endAnimation(this.domNode)
    if (this.maxNode) this.maxNode.hidden = !appInfo.isRunInMobile
    movePanel(this, this.getContainer(), this.getPanelPosition())
    if (this.frames.length > 1) this._setFrameSize()
    super.resize()
  }

  /** Divides the height that the titles of folded frames leave among the unfolded frames. */
  _setFrameSize(height = this.containerNode.clientHeight): void {
    // While the panel is folded, its frames are hidden.
    if (this.windowState === 'minimized') return
    const frames = this.foldableFrames
    const titleHeight = frames[0]?.titleHeight ?? 0
    const unfoldedCount = frames.filter((frame) => !frame.folded).length
    const share = (height - (frames.length - unfoldedCount) * titleHeight) / unfoldedCount
    // If many widgets don't fit on a small page, the panel scrolls.
    const minHeight = appInfo.isRunInMobile ? minPhoneFrameHeight : minFrameHeight
    for (const frame of frames) {
      endAnimation(frame.domNode)
      frame.domNode.style.height = `${frame.folded ? titleHeight : Math.max(share, minHeight)}px`
      frame.resize()
    }
  }

  // States

  /** When the panel reopens, its widgets reopen, too, and it adapts to the page's current size. */
  override setState(state: LifeState): void {
    const isReopening = this.started && this.state === 'closed' && state !== 'closed'
    super.setState(state)
    // The panel isn't visible yet, so it has no size.
    if (isReopening) queueMicrotask(() => this.reopen())
  }

  private reopen(): void {
    if (this.state === 'closed') return
    super.onOpen()
    this.resize()
  }

  override setWindowState(windowState: WindowState): void {
    super.setWindowState(windowState)
    this.folded = windowState === 'minimized'
    const isMaximized = windowState === 'maximized'
    this.maxNode?.classList.toggle('maximized', isMaximized)
    if (this.maxNode) labelPanelButton(this.maxNode, isMaximized ? 'restore' : 'maximize')
  }

  /** The panel reopens unfolded. */
  override onClose(): void {
    super.onClose()
    if (this.windowState === 'minimized') this.setWindowState('normal')
  }

  override onNormalize(): void {
    this.resize()
  }

  override onMaximize(): void {
    this.resize()
  }

  override onMinimize(): void {
    this.resize()
  }

  override onFoldableNodeClick(): void {
    this.changeTo(this.windowState === 'minimized' ? 'normal' : 'minimized')
    this.onFoldStateChanged()
  }

  onMaxNodeClick(): void {
    this.changeTo(this.windowState === 'maximized' ? 'normal' : 'maximized')
  }

  private changeTo(windowState: WindowState): void {
    const { offsetTop: top, offsetHeight: height } = this.domNode
    this.panelManager.changeWindowStateTo(this, windowState)
    animateFrom(this.domNode, { top, height })
  }

  // Frames

  private get foldableFrames(): FoldableWidgetFrame[] {
    return this.frames.filter((frame) => frame instanceof FoldableWidgetFrame)
  }

  override createFrame(element: WidgetElement): BaseWidgetFrame {
    if (this.visibleWidgets.length === 1) return new BaseWidgetFrame()
    const frame = this.createFoldableFrame({ label: element.label, widgetManager: this.widgetManager })
    frame.onFoldStateChanged = () => this.onFrameFolded()
    return frame
  }

  protected createFoldableFrame(
    options: ConstructorParameters<typeof FoldableWidgetFrame>[0],
  ): FoldableWidgetFrame {
    return new FoldableWidgetFrame(options)
  }

  /** The last unfolded frame can't be folded. */
  private onFrameFolded(): void {
    const frames = this.foldableFrames
    const heights = frames.map((frame) => frame.domNode.offsetHeight)
    this._setFrameSize()
    const unfoldedCount = frames.filter((frame) => !frame.folded).length
    for (const [index, frame] of frames.entries()) {
      frame.foldEnable = unfoldedCount > 1 || frame.folded
      animateFrom(frame.domNode, { height: heights[index]! })
    }
  }

  // Changes of the configuration

  override updateConfig(element: ConfigElement): void {
    super.updateConfig(element)
    this.setTitleLabel(element.label ?? '')
  }

  override reloadWidget(element: WidgetElement): void {
    super.reloadWidget(element)
    if (!this.config.widgets && this.isWidgetInPanel(element)) this.setTitleLabel(element.label ?? '')
  }
}
