import type CorvaneMap from 'corvane/map'
import { areClicksTaken } from 'corvane/map/takeClicks'
import PopupBase from 'corvane/PopupBase'
import { after, before } from 'toolkit/aspect'
import Evented from 'toolkit/Evented'
import { listen } from 'toolkit/Handle'
import topic from 'toolkit/topic'
import type { ConfigElement, LiveAppConfig, WidgetElement } from './AppConfig'
import BaseWidget, { type WidgetOptions, type WindowState } from './BaseWidget'
import type BaseWidgetPanel from './BaseWidgetPanel'
import type BaseWidgetSetting from './BaseWidgetSetting'
import Message from './controls/Message'
import { loadClass, loadModule } from './modules'
import { focusOpened, hideClosed } from './opener'
import type PanelManager from './PanelManager'
import type { PoolController } from './PoolControllerMixin'
import { raise, restoreZIndex } from './positioning'
import reportMissing, { missingTools } from './reportMissing'
import { lacksPanel, processWidgetSetting, replacePlaceHolder } from './utils/manifest'
import reapplyOptions from './utils/reapplyOptions'
import { mergeTemplateValuesToWidgetConfig } from './utils/template'
import {
  loadDefaults,
  loadWidgetManifest,
  loadWidgetResources,
  loadWidgetSettingPageResources,
  refreshWidgetManifest,
  tryLoadWidgetConfig,
  type WidgetResources,
} from './widgetResources'

interface WithDefaults {
  defaults?: object
  /** The earlier name of `defaults`, which widgets from outside may still use. */
  usual?: object
}
type WidgetClass = WithDefaults & { new (options: WidgetOptions): BaseWidget }
type SettingClass = WithDefaults & { new (options: object): BaseWidgetSetting }

/** An action from the builder for a widget that hasn't loaded yet. */
interface MissedAction {
  id: string
  action: { name: string; data: unknown }
}

let instance: WidgetManager | undefined

/** Creates widgets from elements of the configuration, and owns them. At most one is active. */
export default class WidgetManager extends Evented<{
  'widget-created': BaseWidget
  'widget-opened': BaseWidget
}> {
  loaded: BaseWidget[] = []
  activeWidget: BaseWidget | null = null
  missedActions: MissedAction[] = []
  appConfig?: LiveAppConfig
  map?: CorvaneMap
  /** Set by the panel manager, which depends on this class. */
  panelManager?: PanelManager
  /** Whether the page has started. Until then, there is no time to read each widget's own manifest. */
  #isStarted = false
  /** Counts how often all widgets were destroyed, so that widgets requested before that are dropped. */
  #generation = 0

  static getInstance(): WidgetManager {
    return (instance ??= new WidgetManager())
  }

  constructor() {
    super()
    // In the builder's own window, the host republishes the application's topics with this prefix.
    const appTopic = <K extends string>(name: K) => (globalThis.isBuilder ? `app/${name}` : name) as K
    const subscribe = topic.subscribe
    subscribe(appTopic('mapLoaded'), (map) => this._onMapLoaded(map))
    subscribe(appTopic('mapChanged'), (map) => this._onMapChanged(map))
    subscribe(appTopic('appConfigLoaded'), (config) => this._onAppConfigLoaded(config))
    subscribe(appTopic('appConfigChanged'), (config, reason, changed) =>
      this._onAppConfigChanged(config, reason, changed),
    )
    subscribe('preloadWidgetsLoaded', () => {
      this.#isStarted = true
    })
    subscribe('userSignIn', (credential) =>
      this.notifyAll('onSignIn', (widget) => widget.onSignIn(credential)),
    )
    subscribe('userSignOut', () => this.notifyAll('onSignOut', (widget) => widget.onSignOut()))
    subscribe('builder/actionTriggered', (info) => this._onActionTriggered(info))
    missingTools.on('retry', (ids) => {
      for (const id of ids) this.triggerWidgetOpen(id).catch((error) => console.error(error))
    })
    subscribe('/dnd/move/start', (mover) => this._onMoveStart(mover))
  }

  /**
   * Returns an element's widget, and creates it if necessary. The promise resolves 50 ms after the widget was created,
   * before "widget-created" and "widgetCreated" are fired.
   */
  async loadWidget(original: WidgetElement): Promise<BaseWidget> {
    const element = { ...original }
    if (!element.folderUrl) processWidgetSetting(element)
    const existing = this.getWidgetById(element.id)
    if (existing) return existing

    const generation = this.#generation
    const requestedAt = performance.now()
    const [WidgetClass] = await Promise.all([
      this.loadWidgetClass(element),
      this.#isStarted ? refreshWidgetManifest(element) : loadWidgetManifest(element),
    ]).catch((error) => {
      if (generation === this.#generation) reportMissing(`load widget resouce error: ${element.uri}`, element)
      throw error
    })
    const [resources, defaults] = await Promise.all([
      loadWidgetResources(element),
      loadDefaults(element, WidgetClass.defaults ?? WidgetClass.usual),
    ])
    if (generation !== this.#generation) throw new Error(`The widget "${element.id}" is no longer needed.`)
    const alreadyLoaded = this.getWidgetById(element.id)
    let widget: BaseWidget
    try {
      widget = this.createWidget(element, WidgetClass, { ...resources, defaults })
    } catch (error) {
      console.error(`create [${element.uri}] error:${(error as Error).stack}`)
      new Message({ text: `create widget error: ${element.uri}` })
      throw error
    }
    if (alreadyLoaded) return alreadyLoaded
    widget.requestedAt = requestedAt
    widget.domNode.dataset['widgetName'] = element.name ?? ''
    console.info(`widget [${element.uri}] created.`)

    return new Promise((resolve) => {
      setTimeout(() => {
        resolve(widget)
        // Fire the events in a later task, so that callers get the widget first.
        setTimeout(() => {
          if (widget.destroyed) return
          this.emit('widget-created', widget)
          topic.publish('widgetCreated', widget)
        })
      }, 50)
    })
  }

  async loadWidgetClass(element: WidgetElement): Promise<WidgetClass> {
    return (await loadClass(element.uri!, BaseWidget)) as WidgetClass
  }

  createWidget(element: WidgetElement, WidgetClass: WidgetClass, resources: WidgetResources): BaseWidget {
    const existing = this.getWidgetById(element.id)
    if (existing) return existing
    const { i18n, template, defaults } = resources
    const { _appData } = this.appConfig ?? {}
    const isInFile = typeof element.config !== 'object'
    const mergedConfig =
      _appData && isInFile
        ? mergeTemplateValuesToWidgetConfig(element.id, resources.config, _appData)
        : resources.config
    const config = mergedConfig && i18n ? replacePlaceHolder(mergedConfig, i18n) : mergedConfig
    const { id, name, icon, uri, folderUrl, position, openAtStart } = element
    const runtimeOptions = {
      rawConfig: element.config,
      nls: i18n ?? {},
      label: element.label ?? name,
      ...(this.map ? { map: this.map } : {}),
      appConfig: this.appConfig,
      widgetManager: this,
    }
    const widget = new WidgetClass({
      ...element,
      ...runtimeOptions,
      config: config ?? {},
      // Only the folder or the class may define the template, because anyone can write an element.
      templateString: template || undefined,
      ...(defaults && { defaults }),
      class: lacksPanel(element) ? 'kesto-widget kesto-widget-free' : 'kesto-widget',
    })
    ;(widget as { clazz?: WidgetClass }).clazz = WidgetClass
    widget.own(after(widget, 'startup', () => this._postWidgetStartup(widget)))
    before(widget, 'destroy', () => this._onDestroyWidget(widget))
    try {
      const elementOptions = { id, name, icon, uri, folderUrl, position, openAtStart }
      reapplyOptions(
        widget,
        { ...elementOptions, ...runtimeOptions, config: { ...defaults, ...config } },
        template,
      )
      // Listen only now, because the class's own template may have replaced the node.
      widget.own(listen(widget.domNode, 'click', () => this._onClickWidget(widget)))
      widget.postCreate()
    } catch (error) {
      // Otherwise, the incomplete widget would keep its listeners.
      this.destroyWidget(widget)
      throw error
    }
    this.loaded.push(widget)
    return widget
  }

  private find(widget: BaseWidget | string): BaseWidget | undefined {
    return typeof widget === 'string' ? this.getWidgetById(widget) : widget
  }

  /** Opening never makes a widget active. */
  openWidget(widgetOrId: BaseWidget | string): void {
    const widget = this.find(widgetOrId)
    if (!widget) return
    if (!widget.started) {
      // A startup that fails isn't repeated.
      widget.started = true
      this.attempt('startup', widget, () => widget.startup())
    }
    if (widget.state !== 'closed') return
    widget.domNode.style.display = ''
    widget.requestedAt ||= performance.now()
    widget.setState('opened')
    this.attempt('open', widget, () => widget.onOpen())
    // Widgets without a panel open next to a button and get the focus, unless they are always on the screen.
    if (widget.inPanel === false && (widget.closeable || !widget.isOnScreen)) {
      widget.domNode.tabIndex = -1
      focusOpened(widget.domNode)
    }
    widget.emit('open', {})
    this.emit('widget-opened', widget)
  }

  closeWidget(widgetOrId: BaseWidget | string): void {
    const widget = this.find(widgetOrId)
    if (!widget || widget.state === 'closed') return
    if (this.activeWidget === widget) this.deactivateWidget()
    hideClosed(widget.domNode)
    // Set again when the widget reopens.
    widget.requestedAt = 0
    widget.setState('closed')
    this.attempt('close', widget, () => widget.onClose())
    widget.emit('close', {})
  }

  activateWidget(widget: BaseWidget): void {
    this._activeWidget(widget)
  }

  _activeWidget(widget: BaseWidget): void {
    const isOutside = widget.inPanel === false
    if (this.activeWidget?.id === widget.id) {
      if (isOutside && widget.moveTopOnActive) raise(widget)
      return
    }
    this.deactivateWidget()
    this.activeWidget = widget
    if (widget.state !== 'opened') return
    widget.setState('active')
    if (isOutside && widget.moveTopOnActive) raise(widget)
    widget.onActive()
    topic.publish('widgetActived', widget)
  }

  /** Leaves no widget active. */
  deactivateWidget(): void {
    const widget = this.activeWidget
    this.activeWidget = null
    if (widget?.state !== 'active') return
    widget.setState('opened')
    if (widget.inPanel === false) restoreZIndex(widget)
    this.attempt('deactivate', widget, () => widget.onDeActive())
  }

  minimizeWidget(widget: BaseWidget | string): void {
    this.setWindowState(widget, 'minimized', 'minimize', (found) => found.onMinimize())
  }

  maximizeWidget(widget: BaseWidget | string): void {
    this.setWindowState(widget, 'maximized', 'maximize', (found) => found.onMaximize())
  }

  normalizeWidget(widget: BaseWidget | string): void {
    this.setWindowState(widget, 'normal', 'normalize', (found) => found.onNormalize())
  }

  private setWindowState(
    widgetOrId: BaseWidget | string,
    state: WindowState,
    step: string,
    hook: (widget: BaseWidget) => void,
  ): void {
    const widget = this.find(widgetOrId)
    if (!widget) return
    if (widget.state === 'closed') this.openWidget(widget)
    widget.setWindowState(state)
    this.attempt(step, widget, () => hook(widget))
  }

  changeWindowStateTo(widget: BaseWidget | string, state: WindowState): void {
    if (state === 'normal') this.normalizeWidget(widget)
    else if (state === 'minimized') this.minimizeWidget(widget)
    else if (state === 'maximized') this.maximizeWidget(widget)
    else console.error(`error state: ${state}`)
  }

  destroyWidget(widget: BaseWidget): void {
    this.attempt('destroy', widget, () => widget.destroy())
  }

  /** Destroys all widgets so that the page can be laid out again. Those that are still loading are dropped. */
  destroyAllWidgets(): void {
    this.#generation++
    for (const widget of [...this.loaded]) this.destroyWidget(widget)
  }

  /** Opens a widget wherever it lives: on the screen, in a panel, or in the pool through its controller. */
  async triggerWidgetOpen(widgetId: string): Promise<BaseWidget> {
    const element = this.appConfig?.getConfigElementById(widgetId) as WidgetElement | undefined
    if (!element?.uri || element.visible === false) {
      throw new Error(`There is no widget "${widgetId}" to open.`)
    }
    // A maximized pop-up would hide the widget.
    const popup = this.map?.infoWindow
    if (popup instanceof PopupBase) popup.restore()
    // Wait for the controller, because the pool's panels can't be positioned without it.
    const controllerElement = this.appConfig?.widgetOnScreen.widgets?.find(
      (entry) => entry.isController && entry.visible !== false,
    )
    if (!element.isOnScreen && controllerElement) await this.whenOpen(controllerElement.id)
    const controllers = this.getControllerWidgets() as PoolController[]
    const controller = controllers.find((entry) => entry.widgetIsControlled?.(widgetId))
    const group = this.appConfig!.getConfigElementById(element.gid ?? '') as ConfigElement | undefined
    // In a group that opens as a menu, the widget opens alone.
    const groupConfig = controller?.getConfigById?.(element.gid ?? '')
    const hasMenu =
      groupConfig?.widgets && groupConfig.widgets.length > 1 && groupConfig.openType === 'dropDown'
    const owner = group?.widgets && !hasMenu ? group : element
    if (element.isOnScreen) topic.publish('openWidget', owner.id)
    else if (controller) controller.setOpenedIds([owner.id])
    else if (element.inPanel !== false) await this.panelManager?.showPanel(owner)
    else {
      const widget = await this.loadWidget(element)
      widget.setPosition(element.position ?? {})
      this.openWidget(widget)
    }
    const widget = await this.whenOpen(widgetId)
    // Restore a minimized panel, because the user wants to see the widget.
    const panel = this.getPanelOf(widget)
    if (panel?.windowState === 'minimized') this.panelManager?.normalizePanel(panel)
    return widget
  }

  /** Waits until a widget is open. Icons and controllers take different amounts of time for that. */
  private whenOpen(id: string): Promise<BaseWidget> {
    const widget = this.getWidgetById(id)
    if (widget && widget.state !== 'closed') return Promise.resolve(widget)
    return new Promise((resolve, reject) => {
      const finish = (settle: () => void) => {
        clearTimeout(timer)
        handle.remove()
        settle()
      }
      const handle = this.on('widget-opened', (opened) => {
        if (opened.id === id) finish(() => resolve(opened))
      })
      const fail = () => reject(new Error(`The widget "${id}" could not be opened.`))
      const timer = setTimeout(() => finish(fail), 30000)
    })
  }

  getWidgetById(id: string): BaseWidget | undefined {
    return this.loaded.find((widget) => widget.id === id)
  }

  getWidgetsByName(name: string): BaseWidget[] {
    return this.loaded.filter((widget) => widget.name === name)
  }

  getOpenedIds(): string[] {
    return this.loaded.filter(({ state }) => state !== 'closed').map(({ id }) => id)
  }

  getControllerWidgets(): BaseWidget[] {
    return this.loaded.filter((widget) => widget.isController)
  }

  getOnScreenOffPanelWidgets(): BaseWidget[] {
    return this.loaded.filter((widget) => widget.isOnScreen && !widget.inPanel)
  }

  getWidgetMarginBox(widget: BaseWidget): { l: number; t: number; w: number; h: number } {
    return widget.getMarginBox()
  }

  /** The panel that holds a widget: its own, or its group's. */
  getPanelOf(widget: BaseWidget): BaseWidgetPanel | undefined {
    if (widget.inPanel === false) return undefined
    const isSingle = widget.gid === 'widgetOnScreen' || widget.gid === 'widgetPool'
    const group = isSingle ? undefined : this.panelManager?.getPanelById(`${widget.gid}_panel`)
    return group ?? this.panelManager?.getPanelById(`${widget.id}_panel`)
  }

  loadWidgetManifest = loadWidgetManifest
  loadWidgetResources = loadWidgetResources
  loadWidgetSettingPageResources = loadWidgetSettingPageResources
  tryLoadWidgetConfig = tryLoadWidgetConfig

  /** Creates a widget's settings page for the builder's host. */
  async loadWidgetSettingPage(original: WidgetElement): Promise<BaseWidgetSetting> {
    const element = { ...original, id: `${original.id}_setting` }
    if (!element.folderUrl) processWidgetSetting(element)
    const PageClass = (await loadModule(`${element.amdFolder}setting/Setting`)) as SettingClass
    const [{ i18n, template }, defaults] = await Promise.all([
      loadWidgetSettingPageResources(element),
      loadDefaults(element, PageClass.defaults ?? PageClass.usual),
    ])
    try {
      const pageOptions = { nls: i18n, appConfig: this.appConfig, map: this.map }
      const page = new PageClass({
        ...pageOptions,
        ...(defaults && { defaults }),
        class: 'kesto-widget-setting',
        ...element,
        templateString: template || undefined,
      })
      const { id, folderUrl, config } = element
      reapplyOptions(
        page,
        { ...pageOptions, id, folderUrl, ...(typeof config === 'object' && { config }) },
        template,
      )
      page.domNode.dataset['widgetNameSetting'] = element.name ?? ''
      page.postCreate()
      return page
    } catch (error) {
      new Message({ text: `Create widget setting page error:${element.uri}` })
      throw error
    }
  }

  /** Frames and panels only call `startup` for their widgets, so this opens them. */
  _postWidgetStartup(widget: BaseWidget): void {
    widget.started = true
    this.openWidget(widget)
    const missed = this.missedActions.filter(({ id }) => id === widget.id)
    this.missedActions = this.missedActions.filter(({ id }) => id !== widget.id)
    for (const { action } of missed) widget.onAction(action.name, action.data)
  }

  _onDestroyWidget(widget: BaseWidget): void {
    if (this.activeWidget === widget) this.activeWidget = null
    this.loaded = this.loaded.filter((other) => other !== widget)
  }

  _onClickWidget(widget: BaseWidget): void {
    if (widget.destroyed || widget.state === 'closed') return
    const { map, activeWidget: tool } = this
    // A tool that uses map clicks, such as measuring, stays active while the user clicks the zoom buttons or the like.
    const isInUse = map && tool && tool !== widget && areClicksTaken(map)
    if (!isInUse || widget.inPanel !== false) this._activeWidget(widget)
  }

  _onMoveStart(mover: { node?: Element }): void {
    const widget = this.loaded.find((entry) => entry.domNode === mover.node)
    if (widget) this._activeWidget(widget)
  }

  _onMapLoaded(map: CorvaneMap): void {
    this.map = map
  }

  _onMapChanged(map: CorvaneMap): void {
    this.map = map
  }

  _onAppConfigLoaded(config: LiveAppConfig): void {
    this.appConfig = config
  }

  _onAppConfigChanged(config: LiveAppConfig, reason: string, changed: unknown): void {
    this.appConfig = config
    // Each widget keeps the previous configuration until it has been notified, so that it can compare the two.
    this.notifyAll('onAppConfigChanged', (widget) => {
      try {
        widget.onAppConfigChanged(config, reason, changed)
      } finally {
        widget.appConfig = config
      }
    })
  }

  _onActionTriggered({
    elementId,
    action,
    data,
  }: {
    elementId: string
    action: string
    data: unknown
  }): void {
    if (elementId === 'map' || elementId === 'app') return
    const widget = this.getWidgetById(elementId)
    if (widget) widget.onAction(action, data)
    else this.missedActions.push({ id: elementId, action: { name: action, data } })
    for (const controller of this.getControllerWidgets() as PoolController[]) {
      if (controller.widgetIsControlled?.(elementId))
        controller.onAction(action, { widgetId: elementId, data })
    }
  }

  private notifyAll(step: string, notify: (widget: BaseWidget) => void): void {
    for (const widget of [...this.loaded]) this.attempt(step, widget, () => notify(widget))
  }

  private attempt(step: string, widget: BaseWidget, action: () => void): void {
    try {
      action()
    } catch (error) {
      console.error(`fail to ${step} widget ${widget.name}. ${(error as Error).stack}`)
    }
  }
}
