import type { ConfigElement, Position } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import { isOrHas } from 'kesto/PoolControllerMixin'
import labelPanelButton from 'kesto/utils/labelPanelButton'
import PoolOpener, { isOffPanel } from 'themes/shared/PoolOpener'
import IconStrip from 'themes/shared/strip/IconStrip'
import StripController from 'themes/shared/strip/StripController'
import showMarkup from 'toolkit/showMarkup'
import template from './template'
import './css/style.css'

/**
 * A box with the tools' icons. It grows to contain the open tool. If that has no panel, the box shrinks to a button.
 */
export default class Widget extends StripController {
  static override baseClass = 'box-controller'
  static override templateString = template

  height = 50
  strip = this.own(new IconStrip({ label: this.label, cellSize: this.height }))
  private innerNode = this.attached('innerNode')
  private menuNode = this.attached('menuNode')
  private toggleNode = this.attached('toggleNode')
  private labelNode = this.attached('labelNode')
  private panelNode = this.attached('panelNode')
  private opener = new PoolOpener(this)
  private isFolded = false
  private lastIcon?: HTMLElement

  override postCreate(): void {
    super.postCreate()
    this.strip.placeAt(this.attached('mainNode'))
    labelPanelButton(this.menuNode, 'restore')
    this.listen(this.toggleNode, 'click', () => this._toggleBox())
    this.listen(this.menuNode, 'click', () => this._closeMenu())
    this.own(this.opener.on('change', () => this.onChange()))
    this.own(this.opener.on('open', ({ id }) => this.movePanelIn(id)))
    this.own(this.opener.on('close', (element) => this.onElementClose(element)))
  }

  override startup(): void {
    super.startup()
    this.watchSize(() => this.resize(), this.domNode.parentElement!)
  }

  // The open tool

  get openedId(): string {
    return this.opener.openedId
  }

  override getOpenedIds(): string[] {
    return this.openedId ? [this.openedId] : []
  }

  override setOpenedIds([id]: string[]): void {
    const element = this.findElement(id)
    if (!element) this._closeMenu()
    else if (element.id !== this.openedId) this.opener.switchTo(element)
    else if (this.isFolded) this._toggleBox()
  }

  switchNode(id: string): void {
    if (this.findElement(id)) this.setOpenedIds([id])
  }

  private findElement(id = ''): ConfigElement | undefined {
    return this.shownElements.find(isOrHas(id))
  }

  protected select(element: ConfigElement): void {
    if (this.openedId === element.id) this._closeMenu()
    else this.opener.switchTo(element)
  }

  _closeMenu(): void {
    if (this.openedId) void this.opener.close(this.openedId)
  }

  /** The measurement tool starts from scratch each time. */
  private onElementClose(element: ConfigElement): void {
    if ('name' in element && element.name === 'Measurement')
      this.panelManager.destroyPanel(`${element.id}_panel`)
  }

  // The state of the box

  private onChange(): void {
    const { activeElement } = document
    this.isFolded = false
    this.showState()
    // If the focused button disappears, move the focus to the one that replaces it.
    if (activeElement === this.menuNode) this.lastIcon?.focus()
    else if (this.isShrunk && this.innerNode.contains(activeElement)) this.menuNode.focus()
    this.lastIcon = this.strip.iconOf(this.openedId)
  }

  private get isShrunk(): boolean {
    return this.domNode.classList.contains('box-controller-widget')
  }

  private showState(): void {
    const element = this.findElement(this.openedId)
    const isOutside = !!element && isOffPanel(element)
    const isInside = !!element && !isOutside
    const { classList } = this.domNode
    classList.toggle('box-controller-widget', isOutside)
    classList.toggle('box-controller-open', isInside && !this.isFolded)
    this.toggleNode.hidden = !isInside
    labelPanelButton(this.toggleNode, this.isFolded ? 'unfold' : 'fold')
    this.titleNode.hidden = !!element
    this.labelNode.hidden = !element
    showMarkup(this.labelNode, element?.label)
    this.strip.markOpen([this.openedId])
    this.updatePageClasses()
  }

  _toggleBox(): void {
    this.isFolded = !this.isFolded
    this.showState()
  }

  /** Moves a panel into the box, no matter which position is configured. */
  private movePanelIn(id: string): void {
    const panel = this.panelManager.getPanelById(`${id}_panel`)
    if (!panel || panel.domNode.parentElement === this.panelNode) return
    const focused = panel.domNode.contains(document.activeElement) && (document.activeElement as HTMLElement)
    panel.setPosition({ left: 0, top: 0, right: 0, bottom: 0 }, this.panelNode)
    panel.resize()
    if (focused) focused.focus({ preventScroll: true })
  }

  /** Positions a widget in the map's corner, above the button that the box has shrunk to. */
  positionOffPanelWidget(widget: BaseWidget): void {
    const bottom = this.isAtBottom ? 60 : 10
    // The overview map needs a corner to itself, so it gets another one than the button.
    const edge = this.isAtBottom && widget.name === 'OverviewMap' ? { top: 10 } : { bottom }
    widget.setPosition({ right: 10, ...edge, relativeTo: 'map', zIndex: 101 })
  }

  private get isAtBottom(): boolean {
    return this.position.bottom !== undefined
  }

  /**
   * Sets classes on the page for the theme's style sheet. If the style sheet looked for the box with `:has()`, every
   * DOM change would be slower.
   */
  private updatePageClasses(): void {
    const { classList } = document.documentElement
    classList.toggle('box-at-bottom', this.isAtBottom)
    classList.toggle('box-shrunk', this.isShrunk)
  }

  override destroy(): void {
    document.documentElement.classList.remove('box-at-bottom', 'box-shrunk')
    super.destroy()
  }

  override setPosition(position: Position, container?: HTMLElement | string): void {
    super.setPosition(position, container)
    // The style sheet sets the size for each state.
    Object.assign(this.domNode.style, { width: '', height: '' })
    this.updatePageClasses()
    this.resize()
    const widget = this.widgetManager.getWidgetById(this.openedId)
    if (widget && this.isShrunk) this.positionOffPanelWidget(widget)
  }

  /** Gives the panel its final size at once, no matter how long the box takes to open. */
  override resize(): void {
    this.domNode.style.setProperty('--container-height', `${this.domNode.parentElement!.clientHeight}px`)
    this.panelManager.getPanelById(`${this.openedId}_panel`)?.resize()
  }
}
