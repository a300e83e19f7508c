import type { ConfigElement, Position, WidgetElement } from 'kesto/AppConfig'
import type BaseWidget from 'kesto/BaseWidget'
import { missingTools } from 'kesto/reportMissing'
import PoolOpener, { getVisibleWidgets, isOffPanel } from 'themes/shared/PoolOpener'
import IconStrip from 'themes/shared/strip/IconStrip'
import StripController from 'themes/shared/strip/StripController'
import type texts from './nls/strings.json'
import template from './template'
import './css/style.css'

/** The position of the first panel, and the offset of the others, so that the buttons of all panels stay accessible. */
const [firstOffset, offsetStep] = [10, 24]

/** A dock at the bottom of the map, with tools that are always visible, and icons that open the others in panels. */
export default class Widget extends StripController {
  static override baseClass = 'dart-controller dart-bgcolor shadow'
  static override templateString = template

  declare nls: typeof texts
  height = 54
  minimized = false
  collapsed = false
  strip = this.own(new IconStrip({ label: this.label, cellSize: this.height }))
  private opener = new PoolOpener(this)
  private hadOffPanelElement = false
  /** The positions of panels, including those that are still loading. */
  private panelPositions = new Map<string, Position>()
  private toggleNode = this.attached('toggleNode')
  private collapseNode = this.attached('collapseNode')
  private toolsNode = this.attached('toolsNode')
  private slots: Record<string, HTMLElement> = {
    ZoomSlider: this.attached('navNode'),
    HomeButton: this.attached('homeNode'),
    MyLocation: this.attached('locateNode'),
    Search: this.attached('searchNode'),
  }

  override postCreate(): void {
    super.postCreate()
    this.strip.placeAt(this)
    this.listen(this.toggleNode, 'click', () => this.toggle())
    this.listen(this.collapseNode, 'click', () => this.collapse(!this.collapsed))
    this.own(this.opener.on('change', () => this.onChange()))
    this.minimize(false)
    this.collapse(false)
    // A group's widgets open separately, even if other code requests one of them.
    for (const element of this.shownElements)
      if (splitGroup(element).length > 1) this.overrideElement(element.id, { openType: 'dropDown' })
  }

  override startup(): void {
    this.embedMissing()
    this.own(missingTools.on('retry', () => this.embedMissing()))
    super.startup()
    // Everything above the dock is positioned by its height.
    const { style } = document.documentElement
    const updateHeight = () => {
      style.setProperty('--dock', `${this.domNode.offsetHeight}px`)
      this.panelManager.onMapResize()
    }
    this.watchSize(updateHeight, this.domNode)
    this.own({ remove: () => style.removeProperty('--dock') })
  }

  // The tools that are always visible

  /** All widgets that have a slot. A second search box gets an icon. */
  private get embedded(): WidgetElement[] {
    const elements = super.shownElements.filter((element): element is WidgetElement => 'uri' in element)
    const search = elements.find(({ name }) => name === 'Search')
    return elements.filter((element) =>
      element.name === 'Search' ? element === search : element.name! in this.slots,
    )
  }

  protected override get shownElements(): ConfigElement[] {
    const ids = this.embedded.map(({ id }) => id)
    return super.shownElements.filter(({ id }) => !ids.includes(id))
  }

  /** Loads the tools with empty slots. If one fails, its slot stays hidden, and the widget manager tells the user. */
  private embedMissing(): void {
    for (const element of this.embedded)
      if (this.slots[element.name!]!.hidden) this.embed(element).catch((error) => console.error(error))
  }

  private async embed(element: WidgetElement): Promise<void> {
    const widget = await this.widgetManager.loadWidget(element)
    if (this.destroyed) return
    const slot = this.slots[element.name!]!
    slot.append(widget.domNode)
    slot.setAttribute('settingId', element.id)
    slot.hidden = false
    this.widgetManager.openWidget(widget)
  }

  // Open tools

  override getOpenedIds(): string[] {
    return [...this.opener.openedIds]
  }

  override setOpenedIds(ids: string[]): void {
    // A group's ID stands for all of its widgets.
    const requested = ids.flatMap((id) => {
      const element = [...this.shownElements, ...this.separateElements].find(
        (candidate) => candidate.id === id,
      )
      return element ? splitGroup(element) : []
    })
    void this.open(requested.filter(({ id }) => !this.opener.isOpened(id)))
  }

  /** All elements that open separately, including the widgets of groups. */
  private get separateElements(): ConfigElement[] {
    return this.shownElements.flatMap(splitGroup)
  }

  protected select(element: ConfigElement): void {
    const elements = splitGroup(element)
    const closed = elements.filter(({ id }) => !this.opener.isOpened(id))
    if (closed.length) void this.open(closed)
    else for (const { id } of elements) void this.opener.close(id)
  }

  /** Opens elements one after the other, so that their panels are in order. */
  private async open(elements: ConfigElement[]): Promise<void> {
    for (const element of elements) {
      if (this.destroyed) return
      const { offPanelElement } = this
      if (offPanelElement && isOffPanel(element)) void this.opener.close(offPanelElement.id)
      await this.opener.open(isOffPanel(element) ? element : this.withFreePosition(element))
    }
  }

  /** The open widget that has no panel. */
  private get offPanelElement(): ConfigElement | undefined {
    return this.separateElements.find((element) => isOffPanel(element) && this.opener.isOpened(element.id))
  }

  private onChange(): void {
    const { offPanelElement, hadOffPanelElement } = this
    this.hadOffPanelElement = !!offPanelElement
    this.strip.markOpen(this.opener.openedIds)
    if (hadOffPanelElement !== this.hadOffPanelElement) this.minimize(this.hadOffPanelElement)
  }

  /**
   * Returns the element with the first free position. An existing panel reopens where it was, if that is still free.
   */
  private withFreePosition<T extends ConfigElement>(element: T): T {
    let offset = firstOffset
    while (this.isTaken({ left: offset, top: offset })) offset += offsetStep
    const position = { left: offset, top: offset, width: 320, height: 450, relativeTo: 'map' } as const
    const existing = this.panelManager.getPanelById(`${element.id}_panel`)
    if (existing && this.isTaken(existing.position))
      existing.setPosition({ ...existing.position, left: offset, top: offset })
    this.panelPositions.set(element.id, position)
    return { ...element, panel: { ...element.panel, position } }
  }

  /** Whether an open panel has the same position, and would be hidden. */
  private isTaken({ left, top }: Position): boolean {
    return this.opener.openedIds.some((id) => {
      const position = this.panelManager.getPanelById(`${id}_panel`)?.position ?? this.panelPositions.get(id)
      return position?.left === left && position?.top === top
    })
  }

  /** Positions a widget above the dock, at the map's trailing edge. */
  positionOffPanelWidget(widget: BaseWidget): void {
    const keepsPosition = widget.name === 'OverviewMap'
    widget.setPosition(
      keepsPosition ? widget.position : { right: 0, bottom: 78, relativeTo: 'map', zIndex: 1 },
    )
  }

  // The dock

  override setPosition(position: Position, container?: HTMLElement | string): void {
    super.setPosition(position, container)
    // The style sheet sets the width, which is smaller while the dock is minimized.
    this.domNode.style.width = ''
  }

  /** Restoring the dock closes a widget without a panel. */
  private toggle(): void {
    const { offPanelElement } = this
    if (offPanelElement) void this.opener.close(offPanelElement.id)
    else this.minimize(!this.minimized)
  }

  private minimize(minimized: boolean): void {
    this.minimized = minimized
    this.domNode.classList.toggle('dart-controller-minimized', minimized)
    labelButton(this.toggleNode, minimized ? this.nls.restore : this.nls.minimize)
    if (minimized) this.collapse(false)
  }

  private collapse(collapsed: boolean): void {
    this.collapsed = collapsed
    this.toolsNode.classList.toggle('dart-controller-tools-collapsed', collapsed)
    labelButton(this.collapseNode, collapsed ? this.nls.expand : this.nls.collapse)
  }
}

function labelButton(button: HTMLElement, text: string): void {
  button.title = button.ariaLabel = text
}

/** The widgets of a group, which open in separate panels, or the element itself. */
function splitGroup(element: ConfigElement): ConfigElement[] {
  const widgets = getVisibleWidgets(element)
  return widgets.length > 1 ? widgets : [element]
}
