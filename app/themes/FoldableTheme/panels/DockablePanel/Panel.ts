import type { Position, WidgetElement } from 'kesto/AppConfig'
import type BaseWidgetFrame from 'kesto/BaseWidgetFrame'
import type { PanelOptions } from 'kesto/BaseWidgetPanel'
import nameButton from 'kesto/utils/nameButton'
import DockedPanel, { type Edge } from 'themes/shared/panels/docked/DockedPanel'
import './css/style.css'

const template = `
<section>
  <div class="kesto-container" data-attach-point="containerNode"></div>
  <button type="button" class="bar" data-attach-point="barNode"></button>
  <button type="button" class="nav pre" data-attach-point="preNode"></button>
  <button type="button" class="nav next" data-attach-point="nextNode"></button>
</section>`

/** The least room in which a widget can be used: its height one above the other, its width side by side. */
const leastHeight = 120
const leastWidth = 200

/** What stays free of the page beside the panel, so that its bar can be reached. */
const leastBeside = 40

/** Shows some of its widgets at a time, side by side or one above the other, and pages through them. */
export default class DockablePanel extends DockedPanel {
  declare displayNumber: number
  declare region: Edge | ''
  /** Whether the map makes room. */
  declare resizeMap: boolean
  firstIndex = 0
  private preNode = this.attached('preNode')
  private nextNode = this.attached('nextNode')
  private frameOf = new Map<string, BaseWidgetFrame>()

  constructor(options: PanelOptions) {
    const defaults = { displayNumber: 3, region: '', resizeMap: true }
    super({ ...defaults, ...options }, { template, baseClass: 'kesto-dockable-panel' })
    if (this.region) this.domNode.classList.add(`at-${this.region}`)
    nameButton(this.preNode, 'previous')
    nameButton(this.nextNode, 'next')
    this.listen(this.preNode, 'click', () => this._onPreClick())
    this.listen(this.nextNode, 'click', () => this._onNextClick())
  }

  /** Loads what is to be seen; the rest waits until it is paged to. */
  override loadAllWidgetsInOrder(): void {
    this.scrollWidget()
    this.panelManager.normalizePanel(this)
  }

  // The widgets

  /** How many stand side by side or one above the other; a small page has room for fewer. */
  private get count(): number {
    const { clientWidth, clientHeight } = this.layout
    const room = isAcross(this.region) ? clientWidth / leastWidth : clientHeight / leastHeight
    return Math.max(1, Math.min(this.displayNumber, this.shownWidgets.length, Math.floor(room)))
  }

  private get displayed(): WidgetElement[] {
    return this.shownWidgets.slice(this.firstIndex, this.firstIndex + this.count)
  }

  loadDisplayWidgets(): void {
    for (const element of this.displayed) {
      // One that stands elsewhere on the page stays there.
      if (this.frameOf.has(element.id) || this.widgetManager.getWidgetById(element.id)) continue
      const frame = this.createFrame(element)
      this.frames.push(frame)
      this.frameOf.set(element.id, frame)
      // It scrolls by itself, with the keyboard, too.
      frame.domNode.tabIndex = 0
      frame.placeAt(this)
      frame.startup()
      void this.loadInto(frame, element)
    }
    this._setFrameSize()
  }

  /** The frames share the room; the style sheet gives each its part. */
  _setFrameSize(): void {
    this.domNode.style.setProperty('--count', String(this.count))
    for (const frame of this.frames) frame.resize()
  }

  scrollWidget(): void {
    this.firstIndex = Math.max(0, Math.min(this.firstIndex, this.shownWidgets.length - this.count))
    const displayed = new Set(this.displayed.map(({ id }) => id))
    for (const [id, frame] of this.frameOf) frame.domNode.hidden = !displayed.has(id)
    this.loadDisplayWidgets()
    this.preNode.ariaDisabled = String(!this.firstIndex)
    this.nextNode.ariaDisabled = String(this.isAtEnd)
  }

  private get isAtEnd(): boolean {
    return this.firstIndex + this.count >= this.shownWidgets.length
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

  // The place

  override setPosition(position: Position): void {
    super.setPosition(position)
    if (this.started) this.resize()
  }

  override resize(): void {
    const { region, size } = this
    if (region) {
      const isOut = this.windowState === 'minimized'
      const opposite = ({ left: 'right', right: 'left', top: 'bottom', bottom: 'top' } as const)[region]
      const dimension = isAcross(region) ? 'height' : 'width'
      this.dock({ [region]: isOut ? -size : 0, [opposite]: undefined, [dimension]: size })
    }
    this.scrollWidget()
    if (this.state !== 'closed') this.makeRoom()
  }

  /** Its configured width or height, as far as the page has room for it. */
  private get size(): number {
    const { clientWidth, clientHeight } = this.layout
    const [wished, room] = isAcross(this.region)
      ? [this.position.height, clientHeight]
      : [this.position.width, clientWidth]
    // A phone on its side is so low that the map would be gone.
    const isLow = appInfo.isRunInMobile && isAcross(this.region)
    return Math.min(Number(wished) || 300, isLow ? room / 2 : room - leastBeside)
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
    const { region } = this
    if (!region || !this.resizeMap) return
    // Beside a panel, a phone's map would be a sliver: there the panel lies over it.
    const isBeside = !appInfo.isRunInMobile || isAcross(region)
    const isThere = this.state !== 'closed' && this.windowState !== 'minimized'
    this.moveMap(region, isBeside && isThere ? this.size : 0)
  }
}

/** Along the page's top or bottom, where widgets stand side by side. */
function isAcross(region: Edge | ''): boolean {
  return region === 'top' || region === 'bottom'
}
