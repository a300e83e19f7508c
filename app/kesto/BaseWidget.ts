import type CorvaneMap from 'corvane/map'
import Control from 'toolkit/Control'
import type { Texts } from 'toolkit/i18n'
import topic from 'toolkit/topic'
import type { LiveAppConfig, Position, WidgetElement } from './AppConfig'
import type BaseWidgetPanel from './BaseWidgetPanel'
import { getMaxWidth, positionElement } from './positioning'
import type WidgetManager from './WidgetManager'

export type LifeState = 'closed' | 'opened' | 'active'
export type WindowState = 'normal' | 'minimized' | 'maximized'

/** What the widget manager passes to a new widget: its element's properties, and what it needs from the page. */
export interface WidgetOptions extends Partial<WidgetElement> {
  nls?: Texts
  defaults?: object
  rawConfig?: WidgetElement['config']
  map?: CorvaneMap
  appConfig?: LiveAppConfig
  widgetManager?: WidgetManager
  templateString?: string
  class?: string
}

/**
 * Base class of all widgets. A class can define its CSS class and template, but a template in its folder wins:
 *
 *     import type texts from './nls/strings.json'
 *
 *     export default class Widget extends BaseWidget<typeof texts> {
 *       static override baseClass = 'kesto-widget-demo'
 *     }
 */
export default class BaseWidget<Nls extends Texts = Texts> extends Control {
  static baseClass = ''
  static templateString = '<div></div>'
  /** Default settings, for both the widget and its settings page. */
  static defaults?: object
  /** A template that the widget's class defines as a plain field. */
  declare templateString?: string

  declare uri?: string
  declare icon?: string
  declare gid?: string
  declare inPanel?: boolean
  declare closeable?: boolean
  declare isController?: boolean
  declare isOnScreen?: boolean
  declare folderUrl: string
  declare nls: Nls
  declare rawConfig?: WidgetElement['config']
  declare widgetManager: WidgetManager
  /** To find the map's layers and tables, use `LayerInfos`. */
  declare map: CorvaneMap
  declare appConfig: LiveAppConfig
  /** The ID of the widget's element. Set only if the layout manager placed the widget. */
  declare configId?: string

  type = 'widget'
  id = ''
  label = ''
  name = ''
  position: Position = {}
  config: Record<string, unknown> = {}
  /** The static `defaults`, updated from the folder's `config.json`, which can be edited in a deployed application. */
  defaults = (this.constructor as typeof BaseWidget).defaults
  openAtStart = false
  state: LifeState = 'closed'
  windowState: WindowState = 'normal'
  /** When the user opened the widget, as returned by `performance.now()`. It may have finished loading much later. */
  requestedAt = performance.now()
  /** Whether a widget outside a panel moves above the others while it is active. */
  moveTopOnActive = true
  /** When not empty, only data that these widgets publish is received. */
  listenWidgetIds: string[] = []

  constructor(options: WidgetOptions = {}, node?: HTMLElement | string | null) {
    const { class: className = '', templateString, ...properties } = options
    super(
      {
        template: templateString ?? new.target.templateString,
        texts: properties,
        baseClass: `${className} ${new.target.baseClass}`,
      },
      node,
    )
    Object.assign(this, properties)
    if (this.defaults) this.config = { ...this.defaults, ...this.config }
    if (this.id) this.domNode.id = this.id
    this.own(topic.subscribe('publishData', (...args: DataArguments) => this._onReceiveData(...args)))
    this.own(topic.subscribe('dataFetched', (...args: DataArguments) => this._onReceiveData(...args)))
    this.own(topic.subscribe('noData', (name, id) => this._onNoData(name, id)))
  }

  /** Called once, after all fields are set and before the widget is added to the page. */
  postCreate(): void {}

  onOpen(): void {}
  onClose(): void {}
  onNormalize(): void {}
  onMinimize(): void {}
  onMaximize(): void {}
  onActive(): void {}
  onDeActive(): void {}
  onSignIn(_credential: unknown): void {}
  onSignOut(): void {}
  onConfigChanged(_config: Record<string, unknown>): void {}
  onAppConfigChanged(_appConfig: LiveAppConfig, _reason: string, _changed: unknown): void {}
  onAction(_action: string, _data: unknown): void {}

  onPositionChange(position: Position): void {
    this.setPosition(position)
  }

  setPosition(position: Position, container?: HTMLElement | string): void {
    this.position = position
    positionElement(this.domNode, position, container)
    this.domNode.style.maxWidth = getMaxWidth(position)
    if (this.started) this.resize()
  }

  getPosition(): Position {
    return this.position
  }

  getMarginBox(): { l: number; t: number; w: number; h: number } {
    const { offsetLeft: l, offsetTop: t, offsetWidth: w, offsetHeight: h } = this.domNode
    return { l, t, w, h }
  }

  setMap(map: CorvaneMap): void {
    this.map = map
  }

  setState(state: LifeState): void {
    this.state = state
  }

  setWindowState(windowState: WindowState): void {
    this.windowState = windowState
  }

  /** The panel that holds the widget. */
  getPanel(): BaseWidgetPanel | undefined {
    return this.widgetManager?.getPanelOf(this)
  }

  publishData(data: unknown, keepHistory = false): void {
    topic.publish('publishData', this.name, this.id, data, keepHistory)
  }

  fetchData(widgetId?: string): void {
    if (widgetId) topic.publish('fetchData', widgetId)
    else if (this.listenWidgetIds.length)
      for (const id of this.listenWidgetIds) topic.publish('fetchData', id)
    else topic.publish('fetchData')
  }

  fetchDataByName(widgetName: string): void {
    for (const widget of this.widgetManager.getWidgetsByName(widgetName)) this.fetchData(widget.id)
  }

  openWidgetById(widgetId: string): Promise<BaseWidget> {
    return this.widgetManager.triggerWidgetOpen(widgetId)
  }

  _onReceiveData(name: string, widgetId: string, data: unknown, history: unknown): void {
    if (widgetId === this.id || !this.listensTo(widgetId)) return
    this.onReceiveData(name, widgetId, data, history)
  }

  /** For live data, `history` is the publisher's `keepHistory` flag. For fetched data, it lists earlier records. */
  onReceiveData(_name: string, _widgetId: string, _data: unknown, _history: unknown): void {}

  _onNoData(name: string | undefined, widgetId: string): void {
    if (this.listensTo(widgetId)) this.onNoData(name, widgetId)
  }

  onNoData(_name: string | undefined, _widgetId: string): void {}

  private listensTo(widgetId: string): boolean {
    return !this.listenWidgetIds.length || this.listenWidgetIds.includes(widgetId)
  }
}

type DataArguments = [name: string, widgetId: string, data: unknown, history: unknown]
