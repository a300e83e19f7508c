import type { Position } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import type { RowId } from 'kesto/controls/Grid'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import overlays from 'kesto/overlays'
import { addToPage } from 'kesto/positioning'
import make from 'toolkit/make'
import topic from 'toolkit/topic'
import type { AttributeTableConfig } from './AttributeTableConfig'
import type texts from './nls/strings.json'
import showFailure from './showFailure'
import type TablePages from './TablePages'

/** The message that another widget sends to show a layer's table. */
interface SentLayer {
  target?: string
  layer?: { id?: string }
}

/** The height in pixels that the map always keeps. On a short page, it is reduced to the second value. */
const [minMapHeight, reducedMapHeight] = [100, 40]
/** The height in pixels at which some records are visible below the buttons. */
const minReadableHeight = 230
/** If the user makes the table shorter than this, it opens at its default height the next time. */
const minSavedHeight = 90
/** Pixels by which an arrow key on the handle changes the height. */
const keyStep = 24

/**
 * Tables of the map's layers, along the map's lower edge. The map ends above the panel. A table that is always on the
 * screen opens from a small bar; others are opened and closed by the framework.
 */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-attributetable'

  declare config: AttributeTableConfig & Record<string, unknown>
  /** Whether the table is open. */
  showing = false
  bottomPosition = 0
  pages: TablePages | null = null
  _loadInfoDef: Promise<TablePages> | null = null
  #bar = make('button', 'kesto-widget-attributetable-bar', { type: 'button' })
  #handle = make('div', 'kesto-widget-attributetable-move', { role: 'separator', tabIndex: 0 })
  #container = make('div', 'tables')
  /** The element that gets the focus when the table closes. */
  #opener: HTMLElement = this.#bar
  #height = 0
  /**
   * The height that the user has set. Without one, the table uses its default height, even after a phone is rotated.
   */
  #userHeight?: number
  #reservedSpace = overlays.reserveBottom(() => this.bottomPosition, false)
  /** Whether layers were added or removed while the table was closed. */
  #isStale = false

  override postCreate(): void {
    super.postCreate()
    this.#handle.append(make('div', 'kesto-widget-attributetable-thumb'))
    this.#handle.ariaLabel = kestoNls.panel.resize
    this.#bar.append(
      make('span', 'kesto-icon corvaneAttributeTableColumnsImage'),
      make('span', 'kesto-icon arrow'),
    )
    this.domNode.append(this.#bar, this.#handle, this.#container)
    this.listen(this.#bar, 'click', () => {
      if (this.showing) return this.hide()
      this.closePhonePanels()
      void this._openTable()
    })
    this.listen(this.#handle, 'pointerdown', (event) => this._onDragStart(event))
    this.listen(this.#handle, 'keydown', (event) => {
      const step = { ArrowUp: keyStep, ArrowDown: -keyStep }[event.key]
      if (step) this.setUserHeight(this.#height + step)
      if (step) event.preventDefault()
    })
    this.listen(window, 'resize', () => this.resize())
    this.own(topic.subscribe('changeMapPosition', (position) => this._onMapPositionChange(position)))
    this.own(topic.subscribe('phoneAreaClaimed', () => this.showing && this.hide()))
    this.own(this.#reservedSpace)
    this.own(overlays.registerMovable(this.#bar))
    this.updateVisibility()
    LayerInfos.getInstance(this.map, this.map.itemInfo).then(
      (model) => this.own(model.on('layerInfosChanged', () => this.onLayerInfosChanged())),
      (error) => console.error(error),
    )
  }

  /** Whether the framework opens and closes the table, instead of the table's own bar. */
  get _isOnlyTable(): boolean {
    return !!this.closeable || !this.isOnScreen
  }

  // Position and height

  override setPosition(position: Position): void {
    this.position = position
    // Don't cover a footer below the map.
    const { bottom = 0 } = this.appConfig.map.position ?? {}
    const bottomOffset = this._isOnlyTable ? bottom : (position.bottom ?? bottom)
    this.bottomPosition = Number.parseInt(String(bottomOffset), 10) || 0
    const layout = document.getElementById(kestoConfig.layoutId)!
    if (this.domNode.parentElement !== layout) {
      addToPage(this.domNode, layout)
      // A sidebar may have moved the map already.
      const { left, right } = overlays.belowMap
      Object.assign(this.domNode.style, { insetInlineStart: left, insetInlineEnd: right })
    }
    this.domNode.style.bottom = `${this.bottomPosition}px`
    // After a new layout, the map has its full height again, so make room for the table.
    this.resize()
  }

  /** The height at which the table opens. */
  get openHeight(): number {
    return this.#userHeight ?? this._getNormalHeight()
  }

  _getNormalHeight(): number {
    return Math.round(Math.max(minReadableHeight, Math.min(300, this.sharedHeight * 0.4)))
  }

  /** The height that the map and the table share. */
  private get sharedHeight(): number {
    const layout = document.getElementById(kestoConfig.layoutId)!
    const map = document.getElementById(kestoConfig.mapId)
    return layout.clientHeight - (map?.offsetTop ?? 0) - this.heightBelow
  }

  /** The height of what is below the table: a footer, and another widget's bar. */
  private get heightBelow(): number {
    return this.bottomPosition + (Number.parseFloat(getComputedStyle(this.domNode).marginBlockEnd) || 0)
  }

  _changeHeight(height: number): void {
    const maxHeight = Math.max(
      this.sharedHeight - minMapHeight,
      Math.min(minReadableHeight, this.sharedHeight - reducedMapHeight),
    )
    this.#height = Math.max(0, Math.min(height, maxHeight))
    this.domNode.style.height = `${this.#height}px`
    this.#handle.ariaValueMax = String(maxHeight)
    this.#handle.ariaValueNow = String(Math.round(this.#height))
    if (this.showing) this.#reservedSpace.setHeight(this.#height + this.bottomPosition)
    else this.#reservedSpace.remove()
  }

  /** Keeps the table aligned with the sides of the map. */
  _onMapPositionChange({ left, right }: Position): void {
    const { style } = this.domNode
    if (Number.isFinite(left)) style.insetInlineStart = `${left}px`
    if (Number.isFinite(right)) style.insetInlineEnd = `${right}px`
  }

  override resize(): void {
    if (this.showing) this._changeHeight(this.openHeight)
  }

  private setUserHeight(height: number): void {
    this.#userHeight = height
    this._changeHeight(height)
  }

  _onDragStart({ clientY, pointerId, button }: PointerEvent): void {
    if (button) return
    const handle = this.#handle
    const { offsetHeight: startHeight } = this.domNode
    const drag = new AbortController()
    const { signal } = drag
    handle.setPointerCapture(pointerId)
    handle.classList.add('draging')
    document.addEventListener('selectstart', (event) => event.preventDefault(), { signal })
    handle.addEventListener(
      'pointermove',
      (moveEvent) => this.setUserHeight(startHeight + clientY - moveEvent.clientY),
      { signal },
    )
    handle.addEventListener(
      'lostpointercapture',
      () => {
        drag.abort()
        handle.classList.remove('draging')
      },
      { signal },
    )
  }

  // Opening and closing

  override onOpen(): void {
    const { activeElement } = document
    if (this._isOnlyTable && activeElement instanceof HTMLElement) this.#opener = activeElement
    if (this._isOnlyTable) this.closePhonePanels()
    if (this._isOnlyTable || this.config.initiallyExpand) void this._openTable()
  }

  override onClose(): void {
    this._closeTable()
  }

  /** Opens the panel and resizes the map at once. The tables load afterwards. */
  _openTable(): Promise<TablePages> {
    const isFirst = !this._loadInfoDef
    this._loadInfoDef ??= this.loadPages()
    // The panel shows the error.
    this._loadInfoDef.catch(() => undefined)
    if (!this.showing) {
      this.showing = true
      this._changeHeight(this.openHeight)
      this.updateVisibility()
      this.pages?.active()
      if (!isFirst && this.#isStale) this.onLayerInfosChanged()
    }
    return this._loadInfoDef
  }

  /** Loads the tables. If that fails, the panel shows the error. The user can try again there, or reopen the table. */
  private loadPages(): Promise<TablePages> {
    return new Promise((resolve, reject) => {
      const createPages = async () => {
        try {
          const { default: Pages } = await import('./TablePages')
          const { map, nls, config } = this
          const pages = new Pages({ map, nls, config })
          await pages.open().catch((error) => {
            pages.destroy()
            throw error
          })
          return pages
        } catch (error) {
          this._loadInfoDef = null
          reject(error)
          throw error
        }
      }
      const show = (pages: TablePages) => {
        this.pages = this.own(pages)
        pages.on('close', () => this.hide())
        pages.placeAt(this.#container)
        pages.startup()
        this._loadInfoDef = Promise.resolve(pages)
        resolve(pages)
      }
      void this.load(createPages, show, this.#container)
    })
  }

  _closeTable(): void {
    if (!this.showing) return
    const hadFocus = this.#container.contains(document.activeElement)
    this.showing = false
    this._changeHeight(0)
    if (Number(this.#userHeight) < minSavedHeight) this.#userHeight = undefined
    this.pages?.deactive()
    this.updateVisibility()
    if (hadFocus) (this.#opener.checkVisibility() ? this.#opener : this.#bar).focus()
    this.#opener = this.#bar
  }

  /** Closes the table. If the framework opened it, the framework also has to close it. */
  private hide(): void {
    if (this._isOnlyTable) this.widgetManager.closeWidget(this)
    else this._closeTable()
  }

  private updateVisibility(): void {
    const { showing, nls } = this
    this.#bar.hidden = this._isOnlyTable
    this.#bar.classList.toggle('open', showing)
    this.#bar.classList.toggle('close', !showing)
    this.#bar.title = showing ? nls.closeTableTip : nls.openTableTip
    this.#bar.ariaLabel = this.#bar.title
    this.#bar.ariaExpanded = String(showing)
    this.#handle.hidden = this.#container.hidden = !showing
  }

  // Requests from other widgets

  /** On phones, closes open panels, which would cover the table. */
  private closePhonePanels(): void {
    this.widgetManager.panelManager?.closePanelsOnPhone()
  }

  private onLayerInfosChanged(): void {
    this.#isStale = !this.showing
    if (this.showing && this.pages) this.pages.update().catch((error) => console.error(error))
  }

  override onReceiveData(_name: string, _widgetId: string, data: unknown): void {
    const { target, layer } = (data ?? {}) as SentLayer
    if (target !== 'AttributeTable') return
    if (this._isOnlyTable && this.state === 'closed') console.warn('Please open Attribute Table!')
    else if (layer?.id) void this.show((pages) => pages.addNewLayerTab(layer.id!))
  }

  /** Called by the action in the map's pop-up. */
  showRelatedRecordsFromPopup({ id }: LayerInfo, objectIds: RowId[]): void {
    void this.show((pages) => pages.showRelatedRecords(id, objectIds))
  }

  private async show(action: (pages: TablePages) => Promise<void>): Promise<void> {
    const { activeElement: focusedBefore } = document
    this.closePhonePanels()
    // If the tables can't be loaded, the panel shows the error.
    const pages = await this._openTable().catch(() => null)
    if (!pages) return
    await action(pages).catch(showFailure)
    // Move the focus to the table, unless the user has moved it elsewhere.
    const { activeElement: focusedNow, body } = document
    if (focusedNow !== focusedBefore && focusedNow !== body) return
    if (focusedBefore instanceof HTMLElement && !this.domNode.contains(focusedBefore))
      this.#opener = focusedBefore
    pages.focus()
  }
}
