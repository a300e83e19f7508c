/*
 * Puts a button on the map that toggles one widget, in a panel or, if its configuration says so,
 * directly beside the icon. A click sets the state at once and only then starts loading, so the
 * state says what the user wants rather than what is already on the screen. After each load, the
 * code looks at the state and at the destroyed flag again, because the icon may have been closed
 * or destroyed meanwhile. The module-wide loadingIcon lets a newly clicked icon cancel another
 * that is still loading. Events of the panel or widget lead back to the state, so the button also
 * follows a closing that began elsewhere.
 */
import type CorvaneMap from 'corvane/map'
import Control from 'toolkit/Control'
import type { ConfigElement, Position, WidgetElement } from './AppConfig'
import type BaseWidget from './BaseWidget'
import type BaseWidgetPanel from './BaseWidgetPanel'
import overlays from './overlays'
import type PanelManager from './PanelManager'
import { containerOf } from './positioning'
import { getPositionStyle } from './utils/position'
import showIcon from './utils/showIcon'
import type WidgetManager from './WidgetManager'

const template = `
<button type="button" class="kesto-widget-onscreen-icon kesto-map-tool" aria-pressed="false">
  <img data-attach-point="iconNode" alt="">
</button>`

interface IconOptions {
  widgetConfig: ConfigElement
  configId: string
  panelManager: PanelManager
  widgetManager: WidgetManager
  map?: CorvaneMap
}

/** The icon whose widget or panel is still loading. */
let loadingIcon: OnScreenWidgetIcon | undefined

/** An icon on the map that opens and closes a widget or group. */
export default class OnScreenWidgetIcon extends Control {
  state: 'closed' | 'opened' = 'closed'
  configId: string
  widgetConfig: ConfigElement
  position: Position
  panel?: BaseWidgetPanel
  widget?: BaseWidget
  iconNode = this.attached<HTMLImageElement>('iconNode')
  #panelManager: PanelManager
  #widgetManager: WidgetManager

  constructor(options: IconOptions) {
    super({ template })
    const { widgetConfig: element } = options
    this.widgetConfig = element
    this.configId = options.configId
    // The icon's own position wins over that of its panel. Spreading makes a copy, and gives an
    // empty object if neither exists.
    this.position = { ...('position' in element ? element.position : element.panel?.position) }
    this.#panelManager = options.panelManager
    this.#widgetManager = options.widgetManager
    this.domNode.title = element.label ?? ''
    this.domNode.ariaLabel = element.label ?? ''
    this.domNode.dataset['widgetName'] = ('name' in element && element.name) || ''
    this.showImage()
    // The browser counts quick clicks in detail: 1 for the first, 2 for the second. A press of
    // Enter or Space gives 0, so the keyboard works too.
    this.listen(this.domNode, 'click', ({ detail }) => {
      // A double click counts as one click.
      if (detail < 2) this.onClick()
    })
    if (options.map) this.own(options.map.on('resize', () => this.onMapResize()))
  }

  onClick(): void {
    if (this.state === 'closed') this.switchToOpen()
    else this.switchToClose()
  }

  /** Whether the widget opens next to its icon, without a panel. */
  private get isOffPanel(): boolean {
    // Only an explicit false counts. A group, or a widget without this setting, opens in a panel.
    return 'inPanel' in this.widgetConfig && this.widgetConfig.inPanel === false
  }

  switchToOpen(): void {
    // A widget that is still loading can't be closed by the code below.
    if (loadingIcon !== this) loadingIcon?.switchToClose()
    // Set before loading starts, so that a click on another icon can find this one and close it.
    loadingIcon = this
    this.setState('opened')
    const { gid } = this.widgetConfig
    if (gid) this.#panelManager.closeAllPanelsInGroup(gid)
    for (const widget of this.#widgetManager.getOnScreenOffPanelWidgets()) {
      if (widget.closeable) this.#widgetManager.closeWidget(widget)
    }
    this.iconNode.src = 'kesto/images/loading_circle.gif'
    const opening = this.isOffPanel ? this.openWidget() : this.openPanel()
    const done = () => {
      // Another icon may have started loading since, and its entry must not be erased.
      if (loadingIcon === this) loadingIcon = undefined
    }
    opening.finally(done).then(
      () => this.showImage(),
      (error: Error) => {
        // A destroyed icon has nothing left to update. Otherwise, the state goes back to closed,
        // so that the next click tries again.
        if (this.destroyed) return
        console.error(error)
        this.showImage()
        this.setState('closed')
      },
    )
  }

  private async openWidget(): Promise<void> {
    const widget = await this.#widgetManager.loadWidget(this.widgetConfig as WidgetElement)
    // destroy() couldn't reach this widget, since the field below wasn't set yet.
    if (this.destroyed) return widget.destroy()
    // Reopening may deliver the same widget, whose listeners must not be added twice.
    if (this.widget !== widget) {
      this.widget = widget
      this.own(widget.on('close', () => this.onClosed()))
      widget.own(overlays.registerMovable(widget.domNode))
      // The position depends on the widget's size, which is known only once it is open, and may still grow.
      this.watchSize(() => this.placeWidget(widget), widget.domNode)
    }
    // Closed again while it was loading.
    if (this.state === 'closed') return
    widget.setPosition(this.getOffPanelWidgetPosition(widget))
    this.#widgetManager.openWidget(widget)
    this.placeWidget(widget)
  }

  private placeWidget(widget: BaseWidget): void {
    if (widget.state === 'closed' || widget.destroyed) return
    widget.setPosition(this.getOffPanelWidgetPosition(widget))
    overlays.arrange()
  }

  private async openPanel(): Promise<void> {
    const panel = await this.#panelManager.showPanel({ ...this.widgetConfig })
    if (this.destroyed) return this.#panelManager.destroyPanel(panel)
    if (this.panel !== panel) {
      this.panel = panel
      // One closing can fire both events. The second changes nothing, because onClosed acts only
      // on an opened icon.
      for (const event of ['closing', 'close']) this.own(panel.on(event, () => this.onClosed()))
      this.own(panel.on('opening', () => this.onOpening(panel)))
    }
    // The icon was closed during loading, when there was no panel yet for switchToClose to close.
    if (this.state === 'closed') void this.#panelManager.closePanel(panel)
  }

  /** A panel that reopens by itself also closes the others in its group. */
  private onOpening(panel: BaseWidgetPanel): void {
    // After a click on the icon, the state is already opened, and switchToOpen has dealt with the
    // group.
    if (this.state === 'opened') return
    this.setState('opened')
    if (panel.gid) this.#panelManager.closeOtherPanelsInTheSameGroup(panel)
  }

  /**
   * While the content is still loading, this changes only the state, and openWidget or openPanel
   * acts on it afterwards.
   */
  switchToClose(): void {
    this.setState('closed')
    if (this.isOffPanel) {
      if (this.widget) this.#widgetManager.closeWidget(this.widget)
    } else if (this.panel) void this.#panelManager.closePanel(this.panel)
  }

  private onClosed(): void {
    if (this.state === 'opened') this.setState('closed')
  }

  private setState(state: 'closed' | 'opened'): void {
    this.state = state
    this.domNode.classList.toggle('kesto-state-selected', state === 'opened')
    this.domNode.ariaPressed = String(state === 'opened')
  }

  private showImage(): void {
    showIcon(this.iconNode, this.widgetConfig.icon)
  }

  /** Under the icon, or above it where there is no room. */
  getOffPanelWidgetPosition(widget: BaseWidget): Position {
    const { relativeTo = 'map' } = widget.position
    const container = containerOf({ relativeTo })
    const iconBox = {
      l: this.domNode.offsetLeft,
      t: this.domNode.offsetTop,
      w: this.domNode.offsetWidth,
      h: this.domNode.offsetHeight,
    }
    const box = this.#widgetManager.getWidgetMarginBox(widget)
    const position: Position = { relativeTo }
    // One pixel is left free. For an icon at 500 with a height of 40 in a container of 600, this
    // is 541; a widget 200 high doesn't fit there, so its bottom is set to 600 - 500 + 1 = 101.
    const below = iconBox.t + iconBox.h + 1
    if (below + box.h > container.offsetHeight) position.bottom = container.offsetHeight - iconBox.t + 1
    else position.top = below
    if (isRTL) position.right = Math.max(0, iconBox.l + iconBox.w - box.w)
    else if (iconBox.l + box.w > container.offsetWidth) position.right = 0
    else position.left = iconBox.l
    return position
  }

  moveTo(position: Position): void {
    // The width and height belong to the panel, so the icon drops them and keeps its natural size.
    const { width: _width, height: _height, ...style } = getPositionStyle(position)
    Object.assign(this.domNode.style, { width: '', height: '' }, style)
    this.position = { ...position }
    const element = this.widgetConfig as WidgetElement
    if (element.panel) {
      // The configuration is updated too, so that a panel created later opens at the new place.
      // Each holder gets its own copy.
      element.panel.position = { ...position }
      element.position = { ...position }
    }
    this.panel?.setPosition({ ...position })
    if (this.isOffPanel && this.widget) this.widget.setPosition(this.getOffPanelWidgetPosition(this.widget))
  }

  private onMapResize(): void {
    if (this.widget) this.placeWidget(this.widget)
    if (this.position.relativeTo !== 'map' || !this.panel || this.panel.state === 'closed') return
    // Without a width and height, the panel keeps the size it has.
    const { width: _width, height: _height, ...anchor } = this.position
    // A panel that the user has moved stays there.
    if ((this.panel as { movedByUser?: boolean }).movedByUser) this.panel.resize()
    else this.panel.setPosition(anchor)
  }

  override destroy(): void {
    // Content that is still loading is in neither field; openWidget and openPanel destroy it when
    // it arrives.
    if (this.panel) this.#panelManager.destroyPanel(this.panel)
    else if (this.widget) this.#widgetManager.destroyWidget(this.widget)
    super.destroy()
  }
}
