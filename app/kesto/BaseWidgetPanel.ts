import type CorvaneMap from 'corvane/map'
import Control, { type ControlParts } from 'toolkit/Control'
import type { Texts } from 'toolkit/i18n'
import type { ConfigElement, Position, WidgetElement } from './AppConfig'
import type BaseWidget from './BaseWidget'
import type { LifeState, WindowState } from './BaseWidget'
import BaseWidgetFrame from './BaseWidgetFrame'
import LoadingIndicator from './controls/LoadingIndicator'
import type PanelManager from './PanelManager'
import { positionElement } from './positioning'
import { missingTools } from './reportMissing'
import reapplyOptions from './utils/reapplyOptions'
import type WidgetManager from './WidgetManager'

export interface PanelOptions {
  id: string
  label?: string
  config: ConfigElement
  uri?: string
  position?: Position
  map?: CorvaneMap
  widgetManager: WidgetManager
  panelManager: PanelManager
  gid?: string
  nls?: Texts
  [option: string]: unknown
}

/** Shows one widget, or all widgets of a group, each in its own frame. Controlled by the panel manager. */
export default class BaseWidgetPanel extends Control {
  // Panels can define these like widgets do, or pass them to this constructor.
  static baseClass = ''
  static templateString = '<div></div>'

  declare id: string
  declare label?: string
  declare config: ConfigElement
  declare uri?: string
  declare map?: CorvaneMap
  declare widgetManager: WidgetManager
  declare panelManager: PanelManager
  declare gid?: string
  declare nls?: Texts
  /** The ID of the panel's element. Set only if the layout manager placed the panel. */
  declare configId?: string

  position: Position = {}
  state: LifeState = 'closed'
  windowState: WindowState = 'normal'
  moveTopOnActive = true
  openAnimation?: 'fadeIn'
  closeAnimation?: 'fadeOut'
  /** Milliseconds; 0 is no animation. */
  animationDuration = 0
  titleHeight?: number
  frames: BaseWidgetFrame[] = []
  /** Widgets that failed to load. They are loaded again when the user reopens the panel: the network may be back. */
  #failed = new Map<BaseWidgetFrame, WidgetElement>()
  #wasClosed = false

  constructor(options: PanelOptions, parts: ControlParts = {}) {
    const { template = new.target.templateString, baseClass = 'kesto-plain-panel' } = parts
    const classes = `kesto-panel kesto-container ${baseClass} ${new.target.baseClass}`
    super({ texts: options, ...parts, template, baseClass: classes })
    Object.assign(this, options)
    this.domNode.id = this.id
  }

  override startup(): void {
    super.startup()
    this.own(missingTools.on('retry', () => this.retryFailedWidgets()))
    // So that keyboard users can scroll long texts that contain nothing focusable.
    this.containerNode.tabIndex = 0
    this.loadAllWidgetsInOrder()
  }

  /** Creates all frames at once, in order. Each widget appears when it has loaded. */
  loadAllWidgetsInOrder(): void {
    for (const element of this.visibleWidgets) {
      const frame = this.createFrame(element)
      reapplyOptions(frame, {})
      this.frames.push(frame)
      frame.placeAt(this)
      frame.startup()
      void this.loadInto(frame, element)
    }
  }

  /** Whether to show each widget's name above it. */
  protected get showsLabels(): boolean {
    return this.visibleWidgets.length > 1
  }

  protected async loadInto(frame: BaseWidgetFrame, element: WidgetElement): Promise<BaseWidget | undefined> {
    this.#failed.delete(frame)
    if (this.showsLabels) frame.setLabel(element.label ?? '')
    frame.setLoading(new LoadingIndicator())
    let widget: BaseWidget
    try {
      widget = await this.widgetManager.loadWidget(element)
    } catch (error) {
      if (frame.destroyed) return
      console.error(error)
      this.#failed.set(frame, element)
      frame.showFailure(kestoNls.panel.widgetFailure, () => void this.loadInto(frame, element))
      return
    }
    // The panel was destroyed while its widget loaded. Another panel may already contain the widget.
    if (frame.destroyed) {
      if (!widget.domNode.isConnected) widget.destroy()
      return
    }
    // The widget was destroyed along with an earlier panel, so load it again.
    if (widget.destroyed) return this.loadInto(frame, element)
    frame.setWidget(widget)
    this.widgetManager.openWidget(widget)
    if (this.state === 'closed') this.widgetManager.closeWidget(widget)
    return widget
  }

  getAllWidgetConfigs(): WidgetElement[] {
    return this.config.widgets ? this.config.widgets : [this.config as WidgetElement]
  }

  /** The widgets that aren't hidden in the builder. */
  protected get visibleWidgets(): WidgetElement[] {
    return this.getAllWidgetConfigs().filter(({ visible }) => visible !== false)
  }

  /** The earlier name of `visibleWidgets`, which copies of our themes may still use. */
  protected get shownWidgets(): WidgetElement[] {
    return this.visibleWidgets
  }

  /** The frames so far, in order. */
  getChildren(): BaseWidgetFrame[] {
    return [...this.frames]
  }

  getWidgetById(id: string): BaseWidget | undefined {
    return this.frames.find((frame) => frame.widget?.id === id)?.widget
  }

  createFrame(_element: WidgetElement): BaseWidgetFrame {
    return new BaseWidgetFrame()
  }

  setPosition(position: Position, container?: HTMLElement | string): void {
    this.position = position
    if (this.started) this.resize()
    positionElement(this.domNode, position, container)
    // Hidden until the opening animation shows it.
    if (!this.started && this.openAnimation) this.domNode.style.display = 'none'
  }

  getPosition(): Position {
    return this.position
  }

  setState(state: LifeState): void {
    this.state = state
  }

  setWindowState(windowState: WindowState): void {
    this.windowState = windowState
  }

  override resize(): void {
    for (const frame of this.frames) frame.resize()
  }

  onPositionChange(position: Position): void {
    this.setPosition(position)
  }

  onOpen(): void {
    if (this.#wasClosed) this.retryFailedWidgets()
    this.#wasClosed = false
    this.eachWidget((widget) => this.widgetManager.openWidget(widget))
  }

  private retryFailedWidgets(): void {
    for (const [frame, element] of this.#failed) void this.loadInto(frame, element)
  }

  onClose(): void {
    this.#wasClosed = true
    this.eachWidget((widget) => this.widgetManager.closeWidget(widget))
  }

  onMaximize(): void {
    this.eachWidget((widget) => this.widgetManager.maximizeWidget(widget))
  }

  onMinimize(): void {
    this.eachWidget((widget) => this.widgetManager.minimizeWidget(widget))
  }

  onNormalize(): void {
    this.eachWidget((widget) => this.widgetManager.normalizeWidget(widget))
  }

  onActive(): void {}
  onDeActive(): void {}

  private eachWidget(callback: (widget: BaseWidget) => void): void {
    for (const frame of this.frames) if (frame.widget) callback(frame.widget)
  }

  isWidgetInPanel(element: WidgetElement): boolean {
    return this.getAllWidgetConfigs().some((entry) => entry.id === element.id)
  }

  updateConfig(element: ConfigElement): void {
    this._updateConfig(element)
  }

  _updateConfig(element: ConfigElement): void {
    if (this.config.widgets && element.id !== this.config.id) {
      const index = this.config.widgets.findIndex((entry) => entry.id === element.id)
      if (index >= 0) this.config.widgets[index] = element as WidgetElement
    } else {
      this.config = element
    }
  }

  /** Reloads a widget after its configuration has changed. */
  reloadWidget(element: WidgetElement): void {
    if (!this.isWidgetInPanel(element)) return
    this._updateConfig(element)
    for (const frame of this.frames) {
      if (frame.widget?.id !== element.id) continue
      frame.widget.destroy()
      frame.widget = undefined
      void this.loadInto(frame, element)
    }
  }

  override destroy(): void {
    for (const frame of this.frames) {
      try {
        if (!frame.destroyed) frame.destroy()
      } catch (error) {
        console.error(`destroy widget frame error.${(error as Error).stack}`)
      }
    }
    super.destroy()
  }
}
