import type { Position, WidgetElement } from 'kesto/AppConfig'
import type BaseWidgetFrame from 'kesto/BaseWidgetFrame'
import type { PanelOptions } from 'kesto/BaseWidgetPanel'
import labelPanelButton from 'kesto/utils/labelPanelButton'
import DockedPanel, { type Edge } from 'themes/shared/panels/docked/DockedPanel'
import './css/style.css'

const template = `
<section>
  <div class="kesto-container" data-attach-point="containerNode"></div>
  <button type="button" class="bar" data-attach-point="barNode"></button>
  <button type="button" class="nav pre" data-attach-point="preNode"></button>
  <button type="button" class="nav next" data-attach-point="nextNode"></button>
</section>`

/** The minimum height of widgets above each other, and the minimum width of widgets side by side, in pixels. */
const minHeight = 120
const minWidth = 200

const edges = ['left', 'right', 'top', 'bottom'] as const

/** Pixels to keep free beside the panel, so that its bar stays accessible. */
const minFreeSpace = 40

/** Shows some of its widgets at a time, side by side or one above the other, and pages through them. */
export default class DockablePanel extends DockedPanel {
  declare displayNumber: number
  declare region: Edge | ''
  /** Whether the map makes room for the panel. */
  declare resizeMap: boolean
  firstIndex = 0
  private preNode = this.attached('preNode')
  private nextNode = this.attached('nextNode')
  private framesById = new Map<string, BaseWidgetFrame>()
  /** The edge where the map has made room. */
  private movedEdge?: Edge

  constructor(options: PanelOptions) {
    const defaults = { displayNumber: 3, region: '', resizeMap: true }
    super({ ...defaults, ...options }, { template, baseClass: 'kesto-dockable-panel' })
    labelPanelButton(this.preNode, 'previous')
    labelPanelButton(this.nextNode, 'next')
    this.listen(this.preNode, 'click', () => this._onPreClick())
    this.listen(this.nextNode, 'click', () => this._onNextClick())
  }

  /** Loads only the visible widgets. The others load when the user pages to them. */
  override loadAllWidgetsInOrder(): void {
    this.scrollWidget()
    this.panelManager.normalizePanel(this)
  }

  // The widgets

  /** The number of widgets that are visible at a time. Small pages have room for fewer. */
  private get visibleCount(): number {
    const { clientWidth, clientHeight } = this.layout
    const fittingCount = isTopOrBottom(this.edge) ? clientWidth / minWidth : clientHeight / minHeight
    return Math.max(1, Math.min(this.displayNumber, this.visibleWidgets.length, Math.floor(fittingCount)))
  }

  private get visibleElements(): WidgetElement[] {
    return this.visibleWidgets.slice(this.firstIndex, this.firstIndex + this.visibleCount)
  }

  loadDisplayWidgets(): void {
    for (const element of this.visibleElements) {
      // A widget that is already elsewhere on the page stays there.
      if (this.framesById.has(element.id) || this.widgetManager.getWidgetById(element.id)) continue
      const frame = this.createFrame(element)
      this.frames.push(frame)
      this.framesById.set(element.id, frame)
      // Each frame scrolls separately, so keyboard users have to be able to focus it.
      frame.domNode.tabIndex = 0
      frame.placeAt(this)
      frame.startup()
      void this.loadInto(frame, element)
    }
    this._setFrameSize()
  }

  /** The frames share the panel's room. The style sheet calculates their sizes. */
  _setFrameSize(): void {
    this.domNode.style.setProperty('--count', String(this.visibleCount))
    for (const frame of this.frames) frame.resize()
  }

  scrollWidget(): void {
    this.firstIndex = Math.max(0, Math.min(this.firstIndex, this.visibleWidgets.length - this.visibleCount))
    const visibleIds = new Set(this.visibleElements.map(({ id }) => id))
    for (const [id, { domNode }] of this.framesById) {
      domNode.hidden = !visibleIds.has(id)
      this.pauseToolsIn(domNode, domNode.hidden)
    }
    this.loadDisplayWidgets()
    this.preNode.ariaDisabled = String(!this.firstIndex)
    this.nextNode.ariaDisabled = String(this.isAtEnd)
  }

  private get isAtEnd(): boolean {
    return this.firstIndex + this.visibleCount >= this.visibleWidgets.length
  }

  _onPreClick(): void {
    if (!this.firstIndex) return
    this.firstIndex--
    this.scrollWidget()
  }

  _onNextClick(): void {
    if (this.isAtEnd) return
    this.firstIndex++
    this.scrollWidget()
  }

  // Position

  /** On phones, side panels move to the bottom. In landscape, those at the top or bottom move to the trailing side. */
  private get edge(): Edge | '' {
    const { region, layout } = this
    const isPortrait = layout.clientHeight > layout.clientWidth
    if (!region || !appInfo.isRunInMobile || isTopOrBottom(region) === isPortrait) return region
    return isPortrait ? 'bottom' : 'right'
  }

  override setPosition(position: Position): void {
    super.setPosition(position)
    if (this.started) this.resize()
  }

  override resize(): void {
    const { edge, size } = this
    for (const side of edges) this.domNode.classList.toggle(`at-${side}`, side === edge)
    if (edge) {
      const isMinimized = this.windowState === 'minimized'
      const opposite = ({ left: 'right', right: 'left', top: 'bottom', bottom: 'top' } as const)[edge]
      const [dimension, other] = isTopOrBottom(edge)
        ? (['height', 'width'] as const)
        : (['width', 'height'] as const)
      const crossEdges = edge === this.region ? {} : { ...this.fullPagePosition, [other]: undefined }
      this.dock({ ...crossEdges, [edge]: isMinimized ? -size : 0, [opposite]: undefined, [dimension]: size })
    }
    this.scrollWidget()
    if (this.state !== 'closed') this.makeRoom()
  }

  /** The whole length of the page's edge, below anything that is above the map. */
  private get fullPagePosition(): Position {
    return { left: 0, right: 0, top: this.map?.root.parentElement?.offsetTop ?? 0, bottom: 0 }
  }

  /** The panel's configured width or height, limited by the size of the page. */
  private get size(): number {
    const { edge, position } = this
    const { clientWidth, clientHeight } = this.layout
    const [configured, available] = isTopOrBottom(edge)
      ? [position.height, clientHeight]
      : [position.width, clientWidth]
    // On a phone, leave half of the page for the map.
    const maxSize = appInfo.isRunInMobile ? available / 2 : available - minFreeSpace
    return edge === this.region ? Math.min(Number(configured) || 300, maxSize) : maxSize
  }

  override onNormalize(): void {
    this.resize()
    super.onNormalize()
  }

  override onMinimize(): void {
    this.resize()
    super.onMinimize()
  }

  override onOpen(): void {
    super.onOpen()
    this.resize()
  }

  _onBarClick(): void {
    if (this.windowState === 'normal') this.panelManager.minimizePanel(this)
    else this.panelManager.normalizePanel(this)
  }

  protected makeRoom(): void {
    const { edge, movedEdge } = this
    if (!edge || !this.resizeMap) return
    // The phone was rotated.
    if (movedEdge && movedEdge !== edge) this.moveMap(movedEdge, 0)
    this.movedEdge = edge
    const isOpen = this.state !== 'closed' && this.windowState !== 'minimized'
    this.moveMap(edge, isOpen ? this.size : 0)
  }
}

/** Whether the panel is at the top or bottom of the page, where widgets are side by side. */
function isTopOrBottom(region: Edge | ''): boolean {
  return region === 'top' || region === 'bottom'
}
