import type CorvaneMap from 'corvane/map'
import Control from 'toolkit/Control'
import type { Texts } from 'toolkit/i18n'
import topic from 'toolkit/topic'
import type { LiveAppConfig, Position, WidgetElement } from './AppConfig'
import type BaseWidgetPanel from './BaseWidgetPanel'
import { place, widthLeft } from './placing'
import type WidgetManager from './WidgetManager'

export type LifeState = 'closed' | 'opened' | 'active'
export type WindowState = 'normal' | 'minimized' | 'maximized'

/** What the widget manager hands a new widget: its element's keys and what it needs of the page. */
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
 * Base of every widget. The class may bring its style class and template; the folder's template wins:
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
  /** What holds where a configuration says nothing, for the widget and its settings page alike. */
  static defaults?: object
  /** As the class says it in a plain field. */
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
  /** `LayerInfos` tells of its layers and tables. */
  declare map: CorvaneMap
  declare appConfig: LiveAppConfig
  /** The element's id, on widgets that the layout manager placed. */
  declare configId?: string

  type = 'widget'
  id = ''
  label = ''
  name = ''
  position: Position = {}
  config: Record<string, unknown> = {}
  /** The same with what the folder's `config.json` says now: whoever deploys the application may have edited it. */
  defaults = (this.constructor as typeof BaseWidget).defaults
  openAtStart = false
  state: LifeState = 'closed'
  windowState: WindowState = 'normal'
  /** When the user wanted it open, as `performance.now()` told it then: it may have come long after. */
  wantedAt = performance.now()
  /** While active, a widget outside a panel lies above the others. */
  moveTopOnActive = true
  /** When not empty, only data that these widgets publish is received. */
  listenWidgetIds: string[] = []

  constructor(options: WidgetOptions = {}, node?: HTMLElement | string | null) {
    const { class: className = '', templateString, ...element } = options
    super(
      {
        template: templateString ?? new.target.templateString,
        texts: element,
        baseClass: `${className} ${new.target.baseClass}`,
      },
      node,
    )
    Object.assign(this, element)
    if (this.defaults) this.config = { ...this.defaults, ...this.config }
    if (this.id) this.domNode.id = this.id
    this.own(topic.subscribe('publishData', (...args: DataArguments) => this._onReceiveData(...args)))
    this.own(topic.subscribe('dataFetched', (...args: DataArguments) => this._onReceiveData(...args)))
    this.own(topic.subscribe('noData', (name, id) => this._onNoData(name, id)))
  }

  /** Runs once when the widget is made, after all its fields are set and before it stands in the page. */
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
    place(this.domNode, position, container)
    this.domNode.style.maxWidth = widthLeft(position)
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

  /** `history` is the keep-history flag of live data, and the list of earlier records of fetched data. */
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
