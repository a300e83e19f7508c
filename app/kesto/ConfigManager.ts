import type { ExtentJSON } from 'corvane/geometry/Geometry'
import IdentityManager from 'corvane/IdentityManager'
import Loading from 'toolkit/Loading'
import topic from 'toolkit/topic'
import type {
  AppConfig,
  ConfigElement,
  GroupElement,
  LiveAppConfig,
  LoadingImage,
  MapElement,
  MapOptions,
  PanelConfig,
  Position,
  Section,
  WidgetElement,
} from './AppConfig'
import ConfigLoader, { Redirect, type UrlParams } from './ConfigLoader'
import { cleanConfig } from './cleanConfig'
import { loadModule } from './modules'
import type { PortalSelf } from './Portal'
import portalUrlUtils from './portalUrlUtils'
import { reopened } from './reopenPage'
import AppVersionManager from './shared/AppVersionManager'
import shared from './shared/utils'
import tokenUtils from './tokenUtils'
import { processWidgetSetting } from './utils/manifest'
import { deleteMapOptions } from './utils/mapOptions'
import { type LayoutConfig, mixinAppConfigPosition } from './utils/position'
import { isEqual, reCreateObject } from './utils/values'
import WidgetManager from './WidgetManager'

/** What the builder sends when the user selects another theme. */
export interface SelectedTheme {
  appConfig?: AppConfig
  getName(): string
  getVersion(): string
  getCurrentLayout(): { name: string; layoutConfig?: LayoutConfig & Partial<AppConfig> }
  getCurrentStyle(): { name: string }
  getStyles(): { name: string }[]
}

/** How a host page on this server gets the application's topics, and its modules by ID. */
export type ReceiveTopics = (bus: typeof topic, load: typeof loadModule) => void

type Builder = Window & {
  setConfigViewerTopic?: ReceiveTopics
  setPreviewViewerTopic?: ReceiveTopics
}

const defaultPanel = 'kesto/OnScreenWidgetPanel'

let instance: ConfigManager | undefined

/** Owns the application's configuration and publishes its changes. */
export default class ConfigManager {
  versionManager = new AppVersionManager()
  widgetManager = WidgetManager.getInstance()
  configLoader: ConfigLoader
  appConfig?: AppConfig
  portalSelf?: PortalSelf
  #changes: (() => void | Promise<void>)[] = []
  /** Whether a change is in progress. Only changes of the theme take time, because they load manifests. */
  #isBusy = false

  static getInstance(urlParams?: UrlParams): ConfigManager {
    return (instance ??= new ConfigManager(urlParams))
  }

  constructor(readonly urlParams: UrlParams = {}) {
    this.listenBuilderEvents()
    this.configLoader = ConfigLoader.getInstance(urlParams, { versionManager: this.versionManager })
    this.passTopicsToHost()
    window.addEventListener('resize', () => this._onWindowResize())
  }

  private get isInBuilder(): boolean {
    return this.urlParams['mode'] === 'config' || this.urlParams['mode'] === 'preview'
  }

  /** Gives the builder this page's topics, because it publishes its changes there. */
  private passTopicsToHost(): void {
    try {
      const host = window.parent as Builder
      if (this.urlParams['mode'] === 'config') host.setConfigViewerTopic?.(topic, loadModule)
      if (this.urlParams['mode'] === 'preview') host.setPreviewViewerTopic?.(topic, loadModule)
    } catch (error) {
      console.warn('The parent window is not a builder.', error)
    }
  }

  /** Loads the configuration, except in the builder, whose host sends it. */
  loadConfig(): Promise<LiveAppConfig> | undefined {
    if (this.isInBuilder) return undefined
    const container = document.getElementById(kestoConfig.layoutId)!
    return new Promise((resolve) => {
      const finish = (loaded: AppConfig) => resolve(this.initializeConfig(loaded))
      void new Loading(container, () => this.load(), finish).run()
    })
  }

  private async load(): Promise<AppConfig> {
    IdentityManager.allowPrompts()
    try {
      return await this.configLoader.loadConfig()
    } catch (error) {
      tokenUtils.signOutIfRefused(error)
      if (!(error instanceof Redirect)) throw error
      // The browser is leaving this page.
      return new Promise(() => {})
    }
  }

  private initializeConfig(loaded: AppConfig): LiveAppConfig {
    this.portalSelf = this.configLoader.portalSelf
    this.appConfig = this._addDefaultValues(loaded)
    this.setPhoneFlag()
    console.timeEnd('Load Config')
    const config = this.getAppConfig()
    topic.publish('appConfigLoaded', config)
    return config
  }

  /**
   * Returns a new copy at every call. On phones, it has the mobile layout, and `_originConfig` is the desktop version.
   */
  getAppConfig(): LiveAppConfig {
    const desktop = withLayout(this.appConfig!)
    const config = (appInfo.isRunInMobile ? this._getMobileConfig(this.appConfig!) : desktop) as LiveAppConfig
    if (appInfo.isRunInMobile) config._originConfig = desktop
    config.getConfigElementById = (id) => shared.getConfigElementById(config, id)
    config.getConfigElementsByName = (name) => shared.getConfigElementsByName(config, name)
    config.visitElement = (callback) => shared.visitElement(config, callback)
    config.getCleanConfig = () => cleanConfig(config._originConfig ?? config)
    return config
  }

  _getMobileConfig(config: AppConfig): AppConfig {
    return withLayout(config, config.mobileLayout as LayoutConfig | undefined)
  }

  _isRunInMobile(): boolean {
    const layout = document.getElementById(kestoConfig.layoutId)
    const width = layout?.clientWidth || window.innerWidth
    const height = layout?.clientHeight || window.innerHeight
    // A phone in landscape is wide enough for a desktop's panels, but not tall enough. Nor is a page zoomed to 200%.
    return width <= kestoConfig.breakPoints[0] || (height <= 400 && width <= 950)
  }

  private setPhoneFlag(): boolean {
    const wasPhone = appInfo.isRunInMobile
    appInfo.isRunInMobile = this._isRunInMobile()
    document.documentElement.classList.toggle('kesto-ismobile', appInfo.isRunInMobile)
    return wasPhone !== appInfo.isRunInMobile
  }

  /** If the page crosses the breakpoint, everything moves to its position in the other layout. */
  _onWindowResize(): void {
    if (this.setPhoneFlag() && this.appConfig) this.publish('layoutChange', this.appConfig)
  }

  private publish(reason: string, changed: unknown): void {
    topic.publish('appConfigChanged', this.getAppConfig(), reason, changed)
  }

  _addDefaultValues(config: AppConfig): AppConfig {
    config.portalUrl ||= portalUrlUtils.getStandardPortalUrl(portalUrlUtils.getPortalUrlFromLocation())
    config.portalUrl = portalUrlUtils.getStandardPortalUrl(config.portalUrl)
    config.geometryService ||= this.portalSelf?.helperServices?.['geometry']?.url
    if (config.theme) config.theme.styles = config.theme.styles?.length ? config.theme.styles : ['default']
    config.map ??= {}
    config.map.id = 'map'
    config.map.portalUrl = portalUrlUtils.getStandardPortalUrl(config.map.portalUrl || config.portalUrl)
    config.widgetOnScreen ??= {}
    config.widgetPool ??= {}
    completeOnScreen(config.widgetOnScreen)
    completePool(config.widgetPool)
    shared.visitElement(config, (element, info) => {
      element.visible = element.visible !== false
      element.isOnScreen = info.isOnScreen
      element.gid = info.groupId
      if (info.isWidget) processWidgetSetting(element as WidgetElement)
      // After a reload of the page, tools that were closed stay closed.
      const ids = [element, ...(element.widgets ?? [])].map(({ id }) => id)
      if (reopened?.toolIds && !ids.some((id) => reopened!.toolIds!.includes(id))) delete element.openAtStart
    })
    for (const section of [config.widgetOnScreen, config.widgetPool]) {
      for (const [index, group] of (section.groups ?? []).entries()) completeGroup(group, index)
    }
    numberPool(config.widgetPool)
    return config
  }

  listenBuilderEvents(): void {
    const handlers: Record<string, (data: never) => void | Promise<void>> = {
      setAppConfig: (config: AppConfig) => this._onAppConfigSet(config),
      widgetChanged: (element: WidgetElement) => this._onElementChanged(element, 'widgetChange'),
      groupChanged: (group: GroupElement) => this._onElementChanged(group, 'groupChange'),
      widgetPoolChanged: (change: PoolChange) => this._onWidgetPoolChanged(change),
      openAtStartChange: (change: { id: string; isOnScreen: boolean }) => this._onOpenAtStartChange(change),
      loadingPageChanged: (change: LoadingPageChange) => this._onLoadingPageChanged(change),
      mapChanged: (map: MapElement) => this._onMapChanged(map),
      mapOptionsChanged: (options: MapOptions) => this._onMapOptionsChanged(options),
      appAttributeChanged: (attributes: Partial<AppConfig>) => this._onAppAttributeChanged(attributes),
      layoutChanged: (layout: { layoutConfig?: LayoutConfig } & LayoutConfig) =>
        this._onLayoutChanged(layout),
      styleChanged: (style: { name: string } | string) => this._onStyleChanged(style),
      syncExtent: (extent: ExtentJSON) => topic.publish('syncExtent', { extent }),
      templateConfigChanged: (config: Record<string, unknown>) => {
        this.appConfig!.templateConfig = config
      },
    }
    for (const [name, handler] of Object.entries(handlers)) {
      topic.subscribe(`builder/${name}`, (data) => this.enqueue(() => handler(reCreateObject(data) as never)))
    }
    // Don't copy the theme as a whole, because it has methods. `_onThemeChanged` copies its data.
    topic.subscribe('builder/themeChanged', (theme: SelectedTheme) =>
      this.enqueue(() => this._onThemeChanged(theme)),
    )
  }

  /**
   * Applies a change now, or after the one in progress, so that none is made to a configuration that is being replaced.
   */
  private enqueue(change: () => void | Promise<void>): void {
    this.#changes.push(change)
    if (!this.#isBusy) this.applyChanges()
  }

  private applyChanges(): void {
    for (let change = this.#changes.shift(); change; change = this.#changes.shift()) {
      try {
        const pending = change()
        if (!pending) continue
        this.#isBusy = true
        pending
          .catch((error) => console.error(error))
          .then(() => {
            this.#isBusy = false
            this.applyChanges()
          })
        return
      } catch (error) {
        console.error(error)
      }
    }
  }

  _onAppConfigSet(config: AppConfig): void {
    this.setPhoneFlag()
    this.configLoader.processProxy(config)
    this.configLoader.addNeedValues(config)
    config.mode = this.urlParams['mode'] as AppConfig['mode']
    const complete = this._addDefaultValues(config)
    tokenUtils.setPortalUrl(complete.portalUrl!)
    if (!this.appConfig) {
      this.appConfig = complete
      topic.publish('appConfigLoaded', this.getAppConfig())
      return
    }
    if (complete.map.mapOptions) deleteMapOptions(complete.map.mapOptions)
    this.appConfig = complete
    this.publish('resetConfig', complete)
  }

  /** Replaces the element that has the same ID. */
  _onElementChanged(element: ConfigElement, reason: 'widgetChange' | 'groupChange'): void {
    const config = this.appConfig!
    for (const section of [config.widgetOnScreen, config.widgetPool]) {
      for (const list of [
        section.widgets,
        section.groups,
        ...(section.groups ?? []).map((group) => group.widgets),
      ]) {
        const index = list?.findIndex((entry: ConfigElement) => entry.id === element.id) ?? -1
        if (index < 0) continue
        const old = list![index]!
        if (isPanelAtElement(old) && 'position' in element && element.panel)
          element.panel.position = element.position
        ;(list as ConfigElement[])[index] = element
      }
    }
    this.configLoader.addNeedValues(config)
    this._addDefaultValues(config)
    this.publish(reason, element)
  }

  _onWidgetPoolChanged(change: PoolChange): void {
    const config = this.appConfig!
    const pool = config.widgetPool
    const controller = shared.getConfigElementById(config, change.controllerId) as WidgetElement | undefined
    const { controlledWidgets = 'all', controlledGroups = 'all' } = controller ?? {}
    const { length } = this.widgetManager.getControllerWidgets()
    if (length === 1) {
      pool.widgets = change.widgets
      pool.groups = change.groups
    } else {
      pool.widgets = replaceControlled(pool.widgets, controlledWidgets, change.widgets)
      pool.groups = replaceControlled(pool.groups, controlledGroups, change.groups)
    }
    this.configLoader.addNeedValues(config)
    // If there is only one controller, it can keep "all" to get widgets that are added later, too. While it is still
    // loading, `length` is 0.
    if (controller && (length > 1 || controlledWidgets !== 'all' || controlledGroups !== 'all')) {
      controller.controlledWidgets = (change.widgets ?? []).map(({ id }) => id)
      controller.controlledGroups = (change.groups ?? []).map(({ id }) => id)
    }
    this._addDefaultValues(config)
    this.publish('widgetPoolChange', change)
  }

  /** At most one element on the screen, and one of the pool, opens at the start. */
  _onOpenAtStartChange(change: { id: string; isOnScreen: boolean }): void {
    const { widgetOnScreen, widgetPool } = this.appConfig!
    const list: ConfigElement[] = change.isOnScreen
      ? (widgetOnScreen.widgets ?? [])
      : [...(widgetPool.groups ?? []), ...(widgetPool.widgets ?? [])]
    for (const element of list) {
      if (element.id === change.id) element.openAtStart = !element.openAtStart
      else delete element.openAtStart
    }
    this.publish('openAtStartChange', change)
  }

  _onLoadingPageChanged(change: LoadingPageChange): void {
    const config = this.appConfig!
    const page = (config.loadingPage ??= {})
    if (change.backgroundColor) page.backgroundColor = change.backgroundColor
    else if (change.backgroundImage)
      page.backgroundImage = { ...page.backgroundImage, ...change.backgroundImage }
    else if (change.loadingGif) page.loadingGif = { ...page.loadingGif, ...change.loadingGif }
    this.configLoader.addNeedValues(config)
    this._addDefaultValues(config)
    this.publish('loadingPageChange', change)
  }

  _onMapChanged(map: MapElement): void {
    const current = this.appConfig!.map
    if (current.mapOptions) deleteMapOptions(current.mapOptions)
    this.appConfig!.map = { ...current, ...map, position: map.position ?? current.position }
    this.publish('mapChange', map)
  }

  _onMapOptionsChanged(options: MapOptions): void {
    const { map } = this.appConfig!
    map.mapOptions = { ...map.mapOptions, ...options }
    this.publish('mapOptionsChange', options)
  }

  _onAppAttributeChanged(attributes: Partial<AppConfig>): void {
    Object.assign(this.appConfig!, attributes)
    if (attributes.title) document.title = attributes.title
    this.publish('attributeChange', attributes)
  }

  async _onThemeChanged(theme: SelectedTheme): Promise<void> {
    this.appConfig = await this._getAppConfigFromTheme(theme)
    this.publish('themeChange', theme.getName())
  }

  _onLayoutChanged(layout: { layoutConfig?: LayoutConfig } & LayoutConfig): void {
    this.appConfig = this._addDefaultValues(withLayout(this.appConfig!, layout.layoutConfig ?? layout))
    this.publish('layoutChange', layout)
  }

  _onStyleChanged(style: { name: string } | string): void {
    const name = typeof style === 'string' ? style : style.name
    const { theme } = this.appConfig!
    if (theme) theme.styles = moveToFront(theme.styles ?? [], name)
    this.publish('styleChange', style)
  }

  /** Applies a new theme: its layout replaces the previous one, and what the user set up stays. */
  async _getAppConfigFromTheme(theme: SelectedTheme): Promise<AppConfig> {
    const base = cleanConfig(this.appConfig!)
    base.mode = this.urlParams['mode'] as AppConfig['mode']
    for (const group of base.widgetPool.groups ?? []) delete group.panel

    let config: AppConfig
    if (theme.appConfig) {
      config = reCreateObject(theme.appConfig)
      const position = config.map?.position
      config.map = { ...base.map, ...(position ? { position } : {}) }
      config.mode = base.mode
      config.portalUrl ??= base.portalUrl
      this._copyPoolToThemePool(base, config)
      for (const key of ['links', 'title', 'subtitle', 'logo'] as const)
        Object.assign(config, { [key]: base[key] })
    } else {
      config = reCreateObject(base)
      const layout = reCreateObject(theme.getCurrentLayout().layoutConfig ?? {}) as Partial<AppConfig>
      config.widgetOnScreen = layout.widgetOnScreen ?? {}
      const pool = layout.widgetPool ?? {}
      for (const entry of [...(pool.widgets ?? []), ...(pool.groups ?? [])])
        entry.isPreconfiguredInTheme = true
      config.widgetPool = pool
      this._copyPoolToThemePool(base, config)
      if (layout.map?.position) config.map.position = layout.map.position
      config.mobileLayout = layout.mobileLayout
      const styles = theme.getStyles().map((style) => style.name)
      config.theme = {
        name: theme.getName(),
        styles: moveToFront(styles, theme.getCurrentStyle().name),
        version: theme.getVersion(),
      }
    }
    this.configLoader.addNeedValues(config)
    await this.configLoader.loadWidgetsManifest(config)
    return this._addDefaultValues(config)
  }

  _copyPoolToThemePool(current: AppConfig, target: AppConfig): void {
    const pool = (target.widgetPool ??= {})
    const { widgets = [], groups = [] } = current.widgetPool
    const names = new Set(widgets.map(nameOf))
    const addedByUser = <T extends ConfigElement>(entries: T[]) =>
      entries.filter((entry) => !entry.isPreconfiguredInTheme)
    const keptWidgets = (pool.widgets ?? []).filter(
      (entry) => entry.isPreconfiguredInTheme || !names.has(nameOf(entry)),
    )
    const keptGroups = (pool.groups ?? []).filter((entry) => entry.isPreconfiguredInTheme)
    const copiedWidgets = this._getPoolWidgetsWithoutDuplicated(
      addedByUser(widgets),
      target.widgetOnScreen?.widgets ?? [],
    )
    pool.widgets = [...copiedWidgets, ...keptWidgets]
    pool.groups = [...addedByUser(groups), ...keptGroups]
  }

  /** Leaves out widgets that the new theme has on the screen, if only one of them is allowed. */
  _getPoolWidgetsWithoutDuplicated(widgets: WidgetElement[], onScreen: WidgetElement[]): WidgetElement[] {
    const namesOnScreen = new Set(onScreen.filter((entry) => entry.uri).map(nameOf))
    return widgets.filter((widget) => {
      const element = shared.getConfigElementById(this.appConfig!, widget.id) as WidgetElement | undefined
      if (!namesOnScreen.has(nameOf(widget)) || element?.supportMultiInstance !== false) return true
      console.info(
        'Widget',
        nameOf(widget),
        'is not copied to new theme because this widget exists in new theme.',
      )
      return false
    })
  }
}

interface PoolChange {
  widgets?: WidgetElement[]
  groups?: GroupElement[]
  controllerId: string
}

interface LoadingPageChange {
  backgroundColor?: string
  backgroundImage?: LoadingImage
  loadingGif?: LoadingImage
}

function nameOf(element: WidgetElement): string {
  return element.name ?? shared.getWidgetNameFromUri(element.uri ?? '')
}

/** Replaces the part that one controller shows, and keeps what the others show. */
function replaceControlled<T extends ConfigElement>(
  elements: T[] = [],
  controlledIds: string[] | 'all',
  replacements: T[] = [],
): T[] {
  if (controlledIds === 'all') return replacements
  const removedIds = [...controlledIds, ...replacements.map(({ id }) => id)]
  return [...elements.filter(({ id }) => !removedIds.includes(id)), ...replacements]
}

/** Whether an element's panel opens at its icon. Then both share one `position` object. */
function isPanelAtElement(element: ConfigElement): boolean {
  return 'position' in element && !!element.position && element.panel?.position === element.position
}

/**
 * Copies the configuration with the positions of another layout. Panels move with their icons or with the pool's panel.
 */
function withLayout(config: AppConfig, layout?: LayoutConfig): AppConfig {
  const newConfig = mixinAppConfigPosition(config, layout)
  const { widgets = [], groups = [], panel } = newConfig.widgetPool ?? {}
  for (const element of [...widgets, ...groups, ...groups.flatMap((group) => group.widgets)]) {
    if (isEqual(element.panel, config.widgetPool.panel)) element.panel = reCreateObject(panel)
  }
  for (const [index, widget] of (config.widgetOnScreen?.widgets ?? []).entries()) {
    const copy = newConfig.widgetOnScreen.widgets![index]!
    if (isPanelAtElement(widget) && copy.panel) copy.panel.position = copy.position
  }
  return newConfig
}

function moveToFront(styles: string[], current: string): string[] {
  return [current, ...styles.filter((name) => name !== current)]
}

function completePanel(section: Section): PanelConfig {
  const relativeTo = section.panel?.positionRelativeTo ?? 'map'
  if (!section.panel?.uri) section.panel = { uri: defaultPanel, position: { relativeTo } }
  section.panel.position ??= {}
  section.panel.position.relativeTo ??= relativeTo
  return section.panel
}

function completePosition(owner: { position?: Position; positionRelativeTo?: 'map' | 'browser' }): Position {
  owner.position ??= {}
  owner.position.relativeTo ??= owner.positionRelativeTo ?? 'map'
  return owner.position
}

function completeOnScreen(section: Section): void {
  const panel = completePanel(section)
  for (const widget of section.widgets ?? []) {
    const position = completePosition(widget)
    // The panel moves with its icon, because both share this `position` object.
    if (widget.inPanel && !widget.panel) widget.panel = { ...reCreateObject(panel), position }
    else if (widget.inPanel && widget.panel && isEqual(widget.panel.position, position))
      widget.panel.position = position
  }
  completeGroupPanels(section, panel)
}

function completePool(section: Section): void {
  const panel = completePanel(section)
  for (const widget of section.widgets ?? []) {
    if (widget.inPanel === false) completePosition(widget)
    else widget.panel ??= panel
  }
  completeGroupPanels(section, panel)
}

function completeGroupPanels(section: Section, panel: PanelConfig): void {
  for (const group of section.groups ?? []) {
    group.panel ??= panel
    completePosition(group.panel)
    group.widgets ??= []
    for (const widget of group.widgets) widget.panel = group.panel
  }
}

function completeGroup(group: GroupElement, index: number): void {
  const [only, ...more] = group.widgets
  const single = only && !more.length ? only : undefined
  group.label ??= single ? (single.label ?? 'Group') : `Group_${index}`
  group.icon ??= single?.uri
    ? `${shared.getAmdFolderFromUri(single.uri)}images/icon.png`
    : 'kesto/images/group_icon.png'
}

/** Numbers the pool's entries in order. If they are already numbered, new ones come last. */
function numberPool({ widgets = [], groups = [] }: Section): void {
  const firstEntries = [widgets[0], groups[0]].filter((entry) => entry !== undefined)
  if (!firstEntries.some((entry) => entry.index === undefined)) {
    const entries = [...widgets, ...groups]
    let lastIndex = Math.max(...entries.map(({ index = -1 }) => index))
    for (const entry of entries) entry.index ??= ++lastIndex
    return
  }
  for (const [index, entry] of [...widgets, ...groups].entries()) entry.index = index
  for (const group of groups) for (const [index, widget] of group.widgets.entries()) widget.index = index
}
