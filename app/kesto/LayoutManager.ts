import type CorvaneMap from 'corvane/map'
import Control from 'toolkit/Control'
import { safeStyleUrl } from 'toolkit/links'
import { isAppFile } from 'toolkit/registry'
import settleWithin from 'toolkit/settleWithin'
import topic from 'toolkit/topic'
import type { ConfigElement, GroupElement, LiveAppConfig, LoadingImage, WidgetElement } from './AppConfig'
import type BaseWidgetPanel from './BaseWidgetPanel'
import LoadingShelter from './controls/LoadingShelter'
import MapManager from './MapManager'
import { loadModule } from './modules'
import OnScreenWidgetIcon from './OnScreenWidgetIcon'
import overlays, { type Theme } from './overlays'
import PanelManager from './PanelManager'
import type { PoolController } from './PoolControllerMixin'
import { addToPage, containerOf, keepInOrder } from './positioning'
import { provideState, reopened } from './reopenPage'
import reportMissing, { watchSheets } from './reportMissing'
import showTitleBar from './showTitleBar'
import { getPositionStyle } from './utils/position'
import { loadStyleLink, removeStyle } from './utils/styles'
import WidgetManager from './WidgetManager'
import WidgetPlaceholder from './WidgetPlaceholder'

interface Options {
  mapId: string
  urlParams: Record<string, string | string[]>
}

/** A control on the screen that the builder can highlight. */
type ScreenControl = Control & { configId?: string }

const themeSheetIds = { common: 'theme_common_style', current: 'theme_current_style' }

let instance: LayoutManager | undefined

/** Lays out the page: theme, map, and the widgets, groups and icons on the screen. */
export default class LayoutManager extends Control {
  id: string
  mapId: string
  urlParams: Options['urlParams']
  appConfig?: LiveAppConfig
  map?: CorvaneMap
  mapManager?: MapManager
  widgetManager = WidgetManager.getInstance()
  panelManager = PanelManager.getInstance()
  widgetPlaceholders: WidgetPlaceholder[] = []
  preloadWidgetIcons: OnScreenWidgetIcon[] = []
  preloadGroupPanels: BaseWidgetPanel[] = []
  /** Hidden elements, which the builder may show later. */
  invisibleWidgetIds: string[] = []
  openAtStartWidget?: string
  /** Counts the layouts, so that anything that finishes loading for an earlier one is ignored. */
  #generation = 0
  /** Resolves when the theme has loaded. The map doesn't wait for this, but the widgets on it do. */
  #themeLoaded: Promise<void> = Promise.resolve()
  /** Resolves when the first map has loaded or failed. */
  #mapSettled = new Promise<void>((resolve) => {
    for (const name of ['mapLoaded', 'mapCreatedFailed'] as const) topic.subscribe(name, () => resolve())
  })
  #titleBar?: HTMLElement
  /** The widgets that each controller had open when the map was destroyed. */
  #openedIds = new Map<string, string[]>()

  static getInstance(options?: Options, domId?: string): LayoutManager {
    return (instance ??= new LayoutManager(options!, domId!))
  }

  constructor({ mapId, urlParams }: Options, domId: string) {
    super({}, domId)
    this.id = domId
    this.mapId = mapId
    this.urlParams = urlParams
    const subscribe: typeof topic.subscribe = (name, handler) => this.own(topic.subscribe(name, handler))
    subscribe('appConfigLoaded', (config) => void this.onAppConfigLoaded(config))
    subscribe('appConfigChanged', (config, reason, changed) =>
      this.onAppConfigChanged(config, reason, changed),
    )
    subscribe('mapLoaded', (map) => void this.onMapLoaded(map))
    subscribe('mapChanged', (map) => void this.onMapChanged(map))
    subscribe('beforeMapDestory', () => this.onBeforeMapDestory())
    subscribe('builder/actionTriggered', (info) => this.onActionTriggered(info))
    subscribe('openWidget', (id) => this._onOpenWidgetRequest(id))
    this.listen(window, 'resize', () => this.resize())
    this.own(watchSheets())
    provideState(() => ({ toolIds: this.widgetManager.getOpenedIds() }))
  }

  onAppConfigLoaded(config: LiveAppConfig): void {
    this.appConfig = config
    this.showLoadingPage(config)
    this.#themeLoaded = this.loadTheme(config)
    this._loadMap(config)
  }

  /** Loads the theme. If a part of it is missing, the user is notified, and the page works without it. */
  private async loadTheme(config: LiveAppConfig): Promise<void> {
    const name = config.theme?.name
    if (!name) return
    overlays.setTheme()
    const applyTheme = (theme: unknown) =>
      name === this.appConfig?.theme?.name && overlays.setTheme(theme as Theme)
    // Load the theme's code after the map: only the tools need it, and running it would delay the map.
    const loading = this.#mapSettled
      .then(() => loadModule(`themes/${name}/main`))
      .then(applyTheme, (error) => {
        console.error(error)
        reportMissing(kestoNls.layoutManager.noTheme.replace('${theme}', name))
      })
    const sheets = [this._loadThemeCommonStyle(config), this._loadThemeCurrentStyle(config)]
    for (const result of await Promise.allSettled(sheets))
      if (result.status === 'rejected') {
        console.error(result.reason)
        reportMissing((result.reason as Error).message)
      }
    // The user may have selected another theme in the meantime.
    const latest = this.appConfig
    if (!this.map && latest && name === latest.theme?.name) {
      this.#titleBar?.remove()
      this.#titleBar = showTitleBar(latest)
    }
    await loading
  }

  _loadThemeCommonStyle(config: LiveAppConfig): Promise<unknown> {
    return loadSheet(themeSheetIds.common, `themes/${config.theme!.name}/common.css`, themeSheetIds.current)
  }

  _loadThemeCurrentStyle(config: LiveAppConfig): Promise<unknown> {
    const { name, styles = ['default'] } = config.theme!
    return loadSheet(themeSheetIds.current, `themes/${name}/styles/${styles[0]}/style.css`)
  }

  _loadMap(config: LiveAppConfig): void {
    const element = document.createElement('div')
    element.id = this.mapId
    Object.assign(element.style, {
      position: 'absolute',
      backgroundColor: '#EEEEEE',
      // Focusing a panel that is partly outside the map must not scroll the map.
      overflow: 'clip',
      minWidth: '1px',
      minHeight: '1px',
    })
    this.domNode.append(element)
    this.mapManager = MapManager.getInstance({ appConfig: config, urlParams: this.urlParams }, this.mapId)
    this._changeMapPosition(config)
    this.mapManager.showMap()
  }

  _changeMapPosition(config: LiveAppConfig): void {
    this.mapManager?.setMapPosition(config.map.position ?? { left: 0, right: 0, top: 0, bottom: 0 })
  }

  async onMapLoaded(map: CorvaneMap): Promise<void> {
    this.map = map
    this.panelManager.setMap(map)
    // The builder may have laid out everything again while the map was loading.
    this.destroyLayout()
    const generation = this.#generation
    await settleWithin(kestoConfig.timeout, [this.#themeLoaded])
    if (generation === this.#generation) await this._loadPreloadWidgets(this.appConfig!)
  }

  /** This is also called for the same map after its saved state was restored. Then there is nothing to do. */
  async onMapChanged(map: CorvaneMap): Promise<void> {
    if (map === this.map) return
    await this.onMapLoaded(map)
    for (const controller of this.widgetManager.getControllerWidgets() as PoolController[]) {
      const ids = this.#openedIds.get(controller.id)
      if (ids?.length) controller.setOpenedIds(ids)
    }
  }

  /** Destroys all widgets, because each belongs to the map it was created with. The next map gets new ones. */
  onBeforeMapDestory(): void {
    const controllers = this.widgetManager.getControllerWidgets() as PoolController[]
    this.#openedIds = new Map(
      controllers.map((controller) => [controller.id, controller.getOpenedIds() ?? []]),
    )
    this.destroyLayout()
    this.map = undefined
  }

  /** Loads everything on the screen in parallel. If an element fails or is slow, the others still appear. */
  async _loadPreloadWidgets(config: LiveAppConfig): Promise<void> {
    const generation = this.#generation
    console.time('Load widgetOnScreen')
    const loading = new LoadingShelter()
    // The map is visible behind the indicator, and can already be used.
    loading.domNode.style.pointerEvents = 'none'
    loading.placeAt(this)
    loading.startup()
    this.openAtStartWidget = undefined
    this.invisibleWidgetIds = []

    const loads: Promise<unknown>[] = []
    for (const element of config.widgetOnScreen?.widgets ?? []) {
      if (element.visible === false) this.invisibleWidgetIds.push(element.id)
      else loads.push(this._loadPreloadWidget(element, config))
    }
    for (const group of config.widgetOnScreen?.groups ?? []) {
      if (hasVisibleWidget(group)) loads.push(this._loadPreloadGroup(group, config))
    }
    for (const load of loads) load.catch((error) => generation === this.#generation && console.error(error))
    await settleWithin(kestoConfig.timeout, loads)
    loading.destroy()
    this.#titleBar?.remove()
    console.timeEnd('Load widgetOnScreen')
    if (generation !== this.#generation) return
    topic.publish('preloadWidgetsLoaded')
    const openIds = this.widgetManager.getOpenedIds()
    for (const id of reopened?.toolIds?.splice(0) ?? [])
      if (!openIds.includes(id))
        this.widgetManager.triggerWidgetOpen(id).catch((error) => console.error(error))
    this._doPostLoad()
  }

  async _loadPreloadWidget(
    element: WidgetElement,
    config: LiveAppConfig,
  ): Promise<ScreenControl | undefined> {
    if (!element.uri)
      return config.mode === 'config' ? this._createPreloadWidgetPlaceHolder(element) : undefined
    if (element.inPanel || element.closeable) return this._createPreloadWidgetIcon(element)
    const widget = await this.widgetManager.loadWidget(element)
    if (widget.destroyed) return
    try {
      keepInOrder(widget.domNode, element, this.widgetManager.appConfig)
      widget.setPosition(element.position ?? {})
      this.widgetManager.openWidget(widget)
    } catch (error) {
      console.error(`fail to startup widget ${widget.name}. ${(error as Error).stack}`)
    }
    widget.configId = element.id
    return widget
  }

  _createPreloadWidgetPlaceHolder(element: WidgetElement): WidgetPlaceholder {
    const placeholder = new WidgetPlaceholder({
      index: this.widgetPlaceholders.length + 1,
      configId: element.id,
    })
    this.placeControl(placeholder, element)
    this.widgetPlaceholders.push(placeholder)
    return placeholder
  }

  /** Numbers the placeholders in the order of their elements. */
  _updatePlaceholder(config: LiveAppConfig): void {
    const order = (config.widgetOnScreen.widgets ?? []).map((element) => element.id)
    this.widgetPlaceholders.sort((a, b) => order.indexOf(a.configId) - order.indexOf(b.configId))
    for (const [index, placeholder] of this.widgetPlaceholders.entries()) placeholder.setIndex(index + 1)
  }

  _createPreloadWidgetIcon(element: WidgetElement): OnScreenWidgetIcon {
    const icon = new OnScreenWidgetIcon({
      panelManager: this.panelManager,
      widgetManager: this.widgetManager,
      widgetConfig: element,
      configId: element.id,
      map: this.map,
    })
    this.placeControl(icon, element)
    icon.startup()
    this.preloadWidgetIcons.push(icon)
    if (!this.openAtStartWidget && element.openAtStart) {
      this.openAtStartWidget = element.name
      icon.switchToOpen()
    }
    return icon
  }

  private placeControl({ domNode }: Control, element: WidgetElement): void {
    const { position = {} } = element
    const { top, left, right, bottom } = position
    keepInOrder(domNode, element, this.widgetManager.appConfig)
    addToPage(domNode, containerOf(position))
    Object.assign(
      domNode.style,
      { position: 'absolute' },
      getPositionStyle({ top, left, right, bottom, width: 40, height: 40 }),
    )
  }

  async _loadPreloadGroup(group: GroupElement, _config: LiveAppConfig): Promise<BaseWidgetPanel | undefined> {
    const panel = await this.panelManager.showPanel(group)
    if (panel.destroyed) return
    panel.configId = group.id
    this.preloadGroupPanels.push(panel)
    return panel
  }

  /** Loads a module in which a deployment can add code to run after the start. */
  _doPostLoad(): void {
    loadModule('dynamic-modules/postload').catch((error) => console.error(error))
  }

  onAppConfigChanged(newConfig: LiveAppConfig, reason: string, changed: unknown): void {
    const config = { ...newConfig }
    const handlers: Record<string, () => void | Promise<void>> = {
      themeChange: () => this._onThemeChange(config),
      styleChange: () => this._onStyleChange(config),
      layoutChange: () => this._onLayoutChange(config),
      widgetChange: () => this._onWidgetChange(config, changed as WidgetElement),
      groupChange: () => this._onGroupChange(config, changed as GroupElement),
      widgetPoolChange: () => this._onWidgetPoolChange(config, changed as { controllerId?: string }),
      resetConfig: () => this._onResetConfig(config),
      loadingPageChange: () => this._onLoadingPageChange(config, changed as Record<string, unknown>),
    }
    const pending = handlers[reason]?.()
    if (pending) pending.catch((error) => console.error(error))
    this.appConfig = config
  }

  async _onThemeChange(config: LiveAppConfig): Promise<void> {
    this.destroyLayout()
    this._removeThemeSheets()
    const generation = this.#generation
    this.#themeLoaded = this.loadTheme(config)
    await settleWithin(kestoConfig.timeout, [this.#themeLoaded])
    this._changeMapPosition(this.appConfig!)
    // If there is no map yet, everything is laid out when it has loaded.
    if (generation !== this.#generation || !this.map) return
    await this._loadPreloadWidgets(this.appConfig!)
  }

  _removeThemeSheets(): void {
    for (const id of Object.values(themeSheetIds)) removeStyle(id)
  }

  async _onStyleChange(config: LiveAppConfig): Promise<void> {
    await this._loadThemeCurrentStyle(config)
  }

  _onLayoutChange(config: LiveAppConfig): void {
    this._changeMapPosition(config)
    // This makes the bars along the map's edges reserve their space again.
    if (config.map.position) topic.publish('changeMapPosition', config.map.position)
    const positionOf = (id?: string) =>
      (config.getConfigElementById(id ?? '') as WidgetElement | undefined)?.position
    for (const control of [...this.widgetPlaceholders, ...this.preloadWidgetIcons]) {
      const position = positionOf(control.configId)
      if (position) control.moveTo(position)
    }
    for (const widget of this.widgetManager.getOnScreenOffPanelWidgets()) {
      const position = positionOf(widget.id)
      // A closeable widget stays next to its icon.
      if (position && !widget.closeable) widget.setPosition(position)
    }
    for (const panel of this.preloadGroupPanels) {
      const element = config.getConfigElementById(panel.config.id)
      const panelPosition = (element as GroupElement | undefined)?.panel?.position
      if (panelPosition) panel.setPosition(panelPosition)
    }
  }

  async _onWidgetChange(config: LiveAppConfig, { id }: WidgetElement): Promise<void> {
    const element = config.getConfigElementById(id) as WidgetElement | undefined
    if (!element) return
    if (element.isController) return this._reloadControllerWidget(config, id)

    const reloads: Promise<unknown>[] = []
    /** Lays out the element again, or notes that it is hidden. */
    const reload = (then?: (control: ScreenControl | undefined) => void) => {
      if (element.visible === false) {
        if (!this.invisibleWidgetIds.includes(id)) this.invisibleWidgetIds.push(id)
      } else reloads.push(this._loadPreloadWidget(element, config).then(then))
    }
    for (const placeholder of removeControls(this.widgetPlaceholders, id)) {
      placeholder.destroy()
      reload()
    }
    for (const icon of removeControls(this.preloadWidgetIcons, id)) {
      const wasOpen = icon.state === 'opened'
      icon.destroy()
      reload((control) => {
        if (wasOpen && element.uri && control instanceof OnScreenWidgetIcon && control.state === 'closed')
          control.onClick()
      })
    }
    for (const widget of this.widgetManager.getOnScreenOffPanelWidgets()) {
      if (widget.configId !== id) continue
      widget.destroy()
      reload()
    }
    const group = config.widgetOnScreen.groups?.find(({ widgets }) => widgets.includes(element))
    const isInPanel = this.preloadGroupPanels.some((panel) =>
      panel.getAllWidgetConfigs().some((entry) => entry.id === id && entry.visible !== false),
    )
    if (group && isInPanel !== (element.visible !== false)) reloads.push(this._onGroupChange(config, group))
    else for (const panel of this.preloadGroupPanels) panel.reloadWidget(element)
    this._updatePlaceholder(config)
    if (this.invisibleWidgetIds.includes(id) && element.visible !== false) {
      this.invisibleWidgetIds = this.invisibleWidgetIds.filter((other) => other !== id)
      reloads.push(this._loadPreloadWidget(element, config))
    }
    if (!element.isOnScreen) {
      for (const controller of this.widgetManager.getControllerWidgets() as PoolController[]) {
        if (controller.widgetIsControlled(id))
          reloads.push(this._reloadControllerWidget(config, controller.id))
      }
    }
    await Promise.all(reloads)
  }

  async _onGroupChange(config: LiveAppConfig, { id }: GroupElement): Promise<void> {
    const group = config.getConfigElementById(id) as GroupElement | undefined
    if (!group) return
    if (group.isOnScreen) {
      this.panelManager.destroyPanel(`${id}_panel`)
      this.preloadGroupPanels = this.preloadGroupPanels.filter((panel) => !panel.destroyed)
      if (hasVisibleWidget(group)) await this._loadPreloadGroup(group, config)
      return
    }
    for (const panel of this.panelManager.panels) if (panel.config.id === id) panel.updateConfig(group)
    const controllers = this.widgetManager.getControllerWidgets() as PoolController[]
    const affected = controllers.filter((controller) => controller.isControlled(id))
    await Promise.all(affected.map((controller) => this._reloadControllerWidget(config, controller.id)))
  }

  /** Creates a controller again, and reopens the widgets that it had open. */
  async _reloadControllerWidget(config: LiveAppConfig, id: string): Promise<void> {
    const controller = this.widgetManager.getWidgetById(id) as PoolController | undefined
    if (!controller) return
    const openedIds = controller.getOpenedIds()
    const { windowState } = controller
    // The controller may already know the new pool, so also close what is no longer in it.
    const { widgets = [], groups = [] } = this.appConfig?.widgetPool ?? {}
    const removed = [...widgets, ...groups].filter((entry) => !config.getConfigElementById(entry.id))
    for (const entry of [...controller.getAllConfigs(), ...removed]) this.destroyElement(entry)
    this.widgetManager.destroyWidget(controller)

    const element = config.getConfigElementById(id) as WidgetElement | undefined
    if (!element || element.visible === false) return
    const newController = (await this._loadPreloadWidget(element, config)) as PoolController | undefined
    if (!newController) return
    this.widgetManager.changeWindowStateTo(newController, windowState)
    const remainingIds = openedIds?.filter((openedId) => newController.widgetIsControlled(openedId))
    if (remainingIds?.length) newController.setOpenedIds(remainingIds)
  }

  private destroyElement(element: ConfigElement): void {
    for (const { id } of [element, ...(element.widgets ?? [])]) {
      this.panelManager.destroyPanel(`${id}_panel`)
      const widget = this.widgetManager.getWidgetById(id)
      if (widget) this.widgetManager.destroyWidget(widget)
    }
  }

  async _onWidgetPoolChange(
    config: LiveAppConfig,
    { controllerId }: { controllerId?: string },
  ): Promise<void> {
    const controllers = this.widgetManager.getControllerWidgets()
    const affected =
      controllers.length > 1 ? controllers.filter(({ id }) => id === controllerId) : controllers
    await Promise.all(affected.map(({ id }) => this._reloadControllerWidget(config, id)))
  }

  /** Lays out everything as with a new theme, except the map, which `MapManager` updates. */
  async _onResetConfig(config: LiveAppConfig): Promise<void> {
    this.showLoadingPage(config)
    await this._onThemeChange(config)
  }

  _onLoadingPageChange(config: LiveAppConfig, changed: Record<string, unknown>): void {
    const page = config.loadingPage
    if (!page) return
    if ('backgroundColor' in changed) {
      const area = document.getElementById(kestoConfig.loadingId)
      if (area) area.style.backgroundColor = page.backgroundColor ?? ''
    } else if ('backgroundImage' in changed) showImage(kestoConfig.loadingImageId, page.backgroundImage)
    else if ('loadingGif' in changed) showImage(kestoConfig.loadingGifId, page.loadingGif)
  }

  private showLoadingPage(config: LiveAppConfig): void {
    for (const part of ['backgroundColor', 'backgroundImage', 'loadingGif'] as const) {
      if (config.loadingPage?.[part]) this._onLoadingPageChange(config, { [part]: true })
    }
  }

  onActionTriggered({ elementId, action }: ActionInfo): void {
    const setLoading = (isLoading: boolean) => {
      document.getElementById(kestoConfig.loadingId)!.style.display = isLoading ? 'block' : 'none'
      document.getElementById(kestoConfig.mainPageId)!.style.display = isLoading ? 'none' : 'block'
    }
    if (action === 'highLight') this.highlight(elementId, true)
    else if (action === 'removeHighLight') this.highlight(elementId, false)
    else if (action === 'showLoading') setLoading(true)
    else if (action === 'showApp') setLoading(false)
  }

  private highlight(elementId: string, on: boolean): void {
    const controls: ScreenControl[] = [
      ...this.widgetPlaceholders,
      ...this.preloadWidgetIcons,
      ...this.widgetManager.getOnScreenOffPanelWidgets(),
      ...this.preloadGroupPanels,
    ]
    for (const control of controls) {
      if (!on || control.configId === elementId) control.domNode.classList.toggle('kesto-highlight', on)
    }
  }

  /** Opens an element on the screen, whether it is an icon, a group, or a widget. */
  _onOpenWidgetRequest(id: string): void {
    const icon = this.preloadWidgetIcons.find((entry) => entry.configId === id)
    if (icon?.state === 'closed') icon.switchToOpen()
    const panel = this.preloadGroupPanels.find((entry) => entry.config.id === id)
    if (panel) void this.panelManager.openPanel(panel)
    if (!icon && !panel) this.widgetManager.openWidget(id)
  }

  /** Destroys everything that was laid out. Whatever is still loading will be ignored. */
  private destroyLayout(): void {
    this.#generation++
    for (const icon of this.preloadWidgetIcons.splice(0)) icon.destroy()
    for (const placeholder of this.widgetPlaceholders.splice(0)) placeholder.destroy()
    this.preloadGroupPanels = []
    this.panelManager.destroyAllPanels()
    this.widgetManager.destroyAllWidgets()
  }
}

interface ActionInfo {
  elementId: string
  action: string
  data?: unknown
}

/** Removes the controls of one element from a list, and returns them. */
function removeControls<T extends ScreenControl>(list: T[], id: string): T[] {
  const removed = list.filter((entry) => entry.configId === id)
  for (const entry of removed) list.splice(list.indexOf(entry), 1)
  return removed
}

/** Whether a group has a visible widget. Otherwise, its panel would be empty. */
function hasVisibleWidget({ visible, widgets }: GroupElement): boolean {
  return visible !== false && widgets.some((widget) => widget.visible !== false)
}

function showImage(id: string, image: LoadingImage = {}): void {
  const element = document.getElementById(id)
  if (!element) return
  const isShown = !!image.visible && !!image.uri
  element.style.backgroundImage = isShown ? safeStyleUrl(image.uri!) : "url('')"
  element.style.width = isShown ? `${image.width ?? 0}px` : '0px'
  element.style.height = isShown ? `${image.height ?? 0}px` : '0px'
}

/** Loads a style sheet. The names of the theme and its style must not lead out of the application's folders. */
async function loadSheet(id: string, path: string, beforeId?: string): Promise<unknown> {
  if (!isAppFile(path)) throw new Error(`There is no style sheet ${path}.`)
  return loadStyleLink(id, path, beforeId)
}
