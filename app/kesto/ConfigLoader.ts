import config from 'corvane/config'
import IdentityManager from 'corvane/IdentityManager'
import orluneUtils from 'corvane/orlune/utils'
import { addProxyRule } from 'corvane/urlUtils'
import lineOfJSONError from 'rules/texts/lineOfJSONError'
import { isSameOrigin } from 'toolkit/appUrl'
import decode from 'toolkit/decode'
import { readFile, readJSON } from 'toolkit/files'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import settleWithin from 'toolkit/settleWithin'
import showMarkup from 'toolkit/showMarkup'
import type { AppConfig, ConfigElement, Manifest, Section, WidgetElement } from './AppConfig'
import AppStateManager from './AppStateManager'
import Message from './controls/Message'
import type { PortalSelf } from './Portal'
import portalUrlUtils from './portalUrlUtils'
import portalUtils from './portalUtils'
import type AppVersionManager from './shared/AppVersionManager'
import shared from './shared/utils'
import tokenUtils from './tokenUtils'
import enforcePortal from './utils/enforcePortal'
import { processWidgetSetting } from './utils/manifest'
import { deleteMapOptions } from './utils/mapOptions'
import replaceMapPlaceholders from './utils/replaceMapPlaceholders'
import { mergeTemplateAppConfigToAppConfig } from './utils/template'
import { reCreateObject } from './utils/values'
import WidgetManager from './WidgetManager'
import { applyManifest } from './widgetResources'

export type UrlParams = Record<string, string | string[] | undefined>

/** Ends the loading because the page redirects to another URL. There is no error to show. */
export class Redirect extends Error {}

let instance: ConfigLoader | undefined

/** The configuration file next to the page. */
const defaultConfigFile = 'config.json'

/** Loads the configuration that the URL specifies, and completes it with what the portal and the widgets provide. */
export default class ConfigLoader {
  configFile?: string
  rawAppConfig?: AppConfig
  appConfig?: AppConfig
  portalSelf?: PortalSelf
  loaded = false
  widgetManager = WidgetManager.getInstance()
  /** The URL that the page was opened with, including a token if it had one. */
  private initialUrl = location.href

  static getInstance(urlParams?: UrlParams, options?: { versionManager: AppVersionManager }): ConfigLoader {
    return (instance ??= new ConfigLoader(urlParams ?? {}, options!.versionManager))
  }

  constructor(
    readonly urlParams: UrlParams,
    readonly versionManager: AppVersionManager,
  ) {}

  /** The value of a URL parameter, or the last one if it is repeated. */
  private getParameter(name: string): string | undefined {
    const value = this.urlParams[name]
    return (Array.isArray(value) ? value.at(-1) : value) || undefined
  }

  getAppConfig(): AppConfig {
    return this.appConfig!
  }

  async loadConfig(): Promise<AppConfig> {
    console.time('Load Config')
    let appConfig = await this._tryLoadConfig()
    const problem = this.checkConfig(appConfig)
    if (problem) throw new Error(problem)
    this.rawAppConfig = reCreateObject(appConfig)
    AppStateManager.getInstance(this.urlParams as Record<string, string>).setRawAppConfig(this.rawAppConfig)
    appConfig = this._processAfterTryLoad(this._upgradeAppConfig(appConfig))

    if (this.getParameter('id')) {
      this.appConfig = appConfig
      return this.finishLoading(appConfig, globalThis.isBuilder ? ' - Panelforge for Orlune' : '')
    }
    if (!appConfig.portalUrl && isWithoutMap(appConfig)) appConfig.portalUrl = await this.findPortalUrl()
    this.usePortal(appConfig.portalUrl)
    await this._proesssWebTierAndSignin(appConfig)
    appConfig = this._processAfterTryLoad(await this.applyTemplate(appConfig))
    this.appConfig = appConfig
    await this.addDefaultMap(appConfig)
    return this.finishLoading(appConfig)
  }

  /**
   * Prepares a configuration for the builder, which sends it to the application as a whole. `complete` is what to send.
   * `stored` is the given configuration, upgraded to the current version, but without anything that the page adds.
   */
  async prepare(appConfig: AppConfig): Promise<{ stored: AppConfig; complete: AppConfig }> {
    const problem = this.checkConfig(appConfig)
    if (problem) throw new Error(problem)
    const complete = this.upgrade(reCreateObject(appConfig))
    const { oldPfbVersion: _before, isUpgraded: _flag, ...stored } = reCreateObject(complete)
    complete.portalUrl ??= await this.findPortalUrl()
    this.usePortal(complete.portalUrl)
    this.addNeedValues(complete)
    await Promise.all([this.applyPortalDefaults(complete), this.loadWidgetsManifest(complete)])
    await this._upgradeAllWidgetsConfig(complete)
    // Show this message last: the error of a failed start would cover it.
    this.warnIfNewer(appConfig)
    return { stored, complete }
  }

  /** Gets whatever the configuration doesn't specify from its portal. */
  private async applyPortalDefaults(appConfig: AppConfig): Promise<void> {
    this.portalSelf = await readPortal(appConfig.portalUrl!)
    appConfig.geometryService ||= this.portalSelf.helperServices?.['geometry']?.url
    await this.addDefaultMap(appConfig)
  }

  private async finishLoading(appConfig: AppConfig, titleSuffix = ''): Promise<AppConfig> {
    this.preloadMapItem(appConfig)
    await this.replacePlaceholders(appConfig)
    await this.loadWidgetsManifest(appConfig)
    if (appConfig._appData) await this.mergeTemplate(appConfig)
    await this._upgradeAllWidgetsConfig(appConfig)
    this.loaded = true
    if (appConfig.title) document.title = stripHTML(appConfig.title) + titleSuffix
    return this.getAppConfig()
  }

  private usePortal(portalUrl?: string): void {
    tokenUtils.setPortalUrl(portalUrl ?? '')
    if (portalUrl) orluneUtils.orluneUrl = portalUrlUtils.getBaseItemUrl(portalUrl)
  }

  /**
   * Reads the configuration from a file or a portal's item that the URL specifies, or else from the page's own file.
   */
  async _tryLoadConfig(): Promise<AppConfig> {
    if (this.getParameter('id') === 'stemapp') {
      this.urlParams['config'] = defaultConfigFile
      delete this.urlParams['id']
    }
    const file = this.getParameter('config')
    const id = this.getParameter('id')
    if (!file && id) return this.loadFromItem(id)
    this.configFile = file ?? defaultConfigFile
    // Anyone can create such a URL, and the file that it points to decides where requests and tokens go.
    if (file) checkOrigin(file)
    const stored = await readConfig(this.configFile, !!file)
    const appConfig = enforcePortal(stored, file && getPortalUrl(file))
    this.usePortal(appConfig.portalUrl)
    const token = this.getParameter('token')
    if (token) await this.signInWithToken(token)
    return appConfig
  }

  /** Signs in with the token, and removes it from the URL. There, it would get into links and survive signing out. */
  private async signInWithToken(token: string): Promise<void> {
    await tokenUtils.registerToken(token)
    // Don't use the token again. If its user is denied access, trying again should ask for another sign-in.
    delete this.urlParams['token']
    const { pathname, search, hash } = location
    const others = search
      .slice(1)
      .split('&')
      .filter((pair) => decode(pair.split('=')[0]!) !== 'token')
    const query = others.length ? `?${others.join('&')}` : ''
    history.replaceState(history.state, '', pathname + query + hash)
  }

  private async loadFromItem(id: string): Promise<AppConfig> {
    appInfo.isRunInPortal = true
    const portalUrl = portalUrlUtils.getPortalUrlFromLocation()
    this.usePortal(portalUrl)
    const token = this.getParameter('token')
    if (token) await this.signInWithToken(token).catch((error) => this.showError(error))
    const [self, defaultConfig] = await Promise.all([readPortal(portalUrl), this.readDefaultConfig()])
    this.portalSelf = self
    if (self.allSSL && location.protocol === 'http:') redirectToHttps(this.initialUrl)
    // Private items can only be read once the portal knows the user.
    await this._processSignIn(portalUrl, false, defaultConfig?.appId)
    const item = await this._getAppConfigFromAppId(portalUrl, id)
    const stored = enforcePortal(item, portalUrlUtils.getStandardPortalUrl(portalUrl))
    return this._processInPortalAppProtocol(this._tryUpdateAppConfigByLocationUrl(stored))
  }

  /** Why a configuration can't be used, or undefined if it can. */
  checkConfig(appConfig: unknown): string | undefined {
    const texts = kestoNls.configLoader
    if (!isRecord(appConfig)) return texts['notAConfig']
    const { map, theme = {}, widgetOnScreen = {}, widgetPool = {} } = appConfig as Partial<AppConfig>
    if (!map) return texts['noMap']
    const isValid = isRecord(map) && isRecord(theme) && isSection(widgetOnScreen) && isSection(widgetPool)
    return isValid ? undefined : texts['notAConfig']
  }

  _upgradeAppConfig(appConfig: AppConfig): AppConfig {
    this.warnIfNewer(appConfig)
    return this.upgrade(appConfig)
  }

  private warnIfNewer({ pfbVersion: storedVersion }: AppConfig): void {
    if (!storedVersion || this.versionManager.versions.some((entry) => entry.version === storedVersion))
      return
    const text = kestoNls.configLoader.newerVersion
    new Message({ text: text.replace('${version}', String(storedVersion)) })
  }

  private upgrade(appConfig: AppConfig): AppConfig {
    const storedVersion = appConfig.pfbVersion
    const manager = this.versionManager
    if (manager.getVersionIndex(storedVersion) === manager.getVersionIndex(pfbVersion)) return appConfig
    const upgraded = manager.upgrade(reCreateObject(appConfig), storedVersion, pfbVersion)
    Object.assign(upgraded, { pfbVersion, oldPfbVersion: storedVersion, isUpgraded: true })
    return upgraded
  }

  /** Runs after the upgrade, and again after `applyTemplate`. The second run changes nothing that is already set. */
  _processAfterTryLoad(appConfig: AppConfig): AppConfig {
    this._processUrlParams(appConfig)
    this.processProxy(appConfig)
    this.addNeedValues(appConfig)
    return appConfig
  }

  _processUrlParams(appConfig: AppConfig): void {
    const { map } = appConfig
    const itemId = this.getParameter('itemid') ?? this.getParameter('webmap')
    if (itemId && itemId !== map.itemId) {
      if (map.mapOptions) deleteMapOptions(map.mapOptions)
      map.itemId = itemId
    }
    const mode = this.getParameter('mode')
    if (mode === 'config' || mode === 'preview') appConfig.mode = mode
    map.mapOptions ??= {}
    const scale = toNumber(this.getParameter('scale'))
    if (scale !== undefined) map.mapOptions.scale = scale
    const level = toNumber(this.getParameter('level') ?? this.getParameter('zoom'))
    if (level !== undefined) map.mapOptions.zoom = level
  }

  processProxy({ httpProxy }: AppConfig): void {
    const { io } = config.defaults
    const { useProxy = false, alwaysUseProxy = false, url = '', rules = [] } = httpProxy ?? {}
    io.alwaysUseProxy = useProxy && alwaysUseProxy
    io.proxyUrl = ''
    io.proxyRules = []
    if (!useProxy) return
    io.proxyUrl = url
    for (const rule of rules) addProxyRule(rule)
  }

  /** Gives all elements unique IDs, because lookups need them, and adds the widgets' folders. */
  addNeedValues(appConfig: AppConfig): void {
    const usedIds = new Set<string>(['map'])
    const elementsWithoutId: { id: string }[] = []
    shared.visitElement(appConfig, (element) => {
      if (element.id && !usedIds.has(element.id)) usedIds.add(element.id)
      else elementsWithoutId.push(element)
    })
    let next = 0
    for (const element of elementsWithoutId) {
      do next++
      while (usedIds.has(`_${next}`))
      element.id = `_${next}`
      usedIds.add(element.id)
    }
    shared.visitElement(appConfig, (element) => {
      if (element.uri) processWidgetSetting(element as WidgetElement)
    })
  }

  async _proesssWebTierAndSignin(appConfig: AppConfig): Promise<void> {
    if (!appConfig.portalUrl) return
    this.portalSelf = await readPortal(appConfig.portalUrl)
    const isWebTier = await this._processWebTier(appConfig)
    await this._processSignIn(appConfig.portalUrl, isWebTier)
  }

  async _processWebTier({ isWebTier, portalUrl = '' }: AppConfig): Promise<boolean> {
    if (!isWebTier) return false
    tokenUtils.addAuthorizedCrossOriginDomains([portalUrl])
    await tokenUtils.isWebTierPortal(portalUrl)
    const credential = tokenUtils.getPortalCredential(portalUrl)
    if (credential?.ssl && location.protocol === 'http:' && !tokenUtils.isInConfigOrPreviewWindow())
      redirectToHttps(this.initialUrl)
    return true
  }

  async _processSignIn(
    portalUrl: string,
    isWebTier: boolean,
    appId = this.rawAppConfig?.appId,
  ): Promise<void> {
    const sharingUrl = portalUrlUtils.getSharingUrl(portalUrl)
    const isFramed = tokenUtils.isInBuilderWindow() || tokenUtils.isInConfigOrPreviewWindow()
    if (!isFramed && this.portalSelf?.supportsOAuth && appId && !isWebTier)
      tokenUtils.registerOAuthInfo(portalUrl, appId)
    if (IdentityManager.findOAuthInfo(sharingUrl)) tokenUtils.recognizeUser(portalUrl)
    else await IdentityManager.checkSignInStatus(sharingUrl).catch(() => undefined)
    if (appInfo.isRunInPortal) return
    tokenUtils.kvGetCredentialFromCookie(portalUrlUtils.getStandardPortalUrl(portalUrl))
    this.portalSelf = await readPortal(portalUrl)
  }

  /** On the online portal, the portal in the page's URL replaces the one in the configuration. */
  _tryUpdateAppConfigByLocationUrl(appConfig: AppConfig): AppConfig {
    const file = this.getParameter('config') ?? ''
    if (file.includes('/sharing/rest/content/items/') && portalUrlUtils.isOnline(file)) return appConfig
    const currentPortalUrl = portalUrlUtils.getStandardPortalUrl(portalUrlUtils.getPortalUrlFromLocation())
    if (!portalUrlUtils.isOnline(currentPortalUrl)) {
      appConfig.portalUrl ??= currentPortalUrl
      return appConfig
    }
    const portalUrl = portalUrlUtils.updateUrlProtocolByOtherUrl(
      currentPortalUrl,
      appConfig.portalUrl ?? currentPortalUrl,
    )
    if (
      appConfig.map.portalUrl &&
      portalUrlUtils.isSamePortalUrl(appConfig.map.portalUrl, appConfig.portalUrl ?? '')
    ) {
      appConfig.map.portalUrl = portalUrl
    }
    appConfig.portalUrl = portalUrl
    if (appConfig.httpProxy?.url) appConfig.httpProxy.url = portalUrlUtils.getPortalProxyUrl(portalUrl)
    return appConfig
  }

  async _processInPortalAppProtocol(appConfig: AppConfig): Promise<AppConfig> {
    const { portalUrl = '' } = appConfig
    const self = await readPortal(portalUrl)
    const needsHttps = self.access === 'private' ? /^https:/i.test(portalUrl) : !!self.allSSL
    if (location.protocol === 'https:') this._changePortalUrlProtocol(appConfig, 'https')
    else if (needsHttps) redirectToHttps(this.initialUrl)
    else this._changePortalUrlProtocol(appConfig, 'http')
    return appConfig
  }

  async _processNotInPortalAppProtocol(appConfig: AppConfig): Promise<AppConfig> {
    if (!appConfig.portalUrl) return appConfig
    const self = await readPortal(appConfig.portalUrl)
    if (self.allSSL || location.protocol === 'https:') this._changePortalUrlProtocol(appConfig, 'https')
    const isSecure = /^https:/i.test(appConfig.portalUrl)
    if (isSecure && location.protocol !== 'https:' && !tokenUtils.isInConfigOrPreviewWindow())
      redirectToHttps(this.initialUrl)
    return appConfig
  }

  _changePortalUrlProtocol(appConfig: AppConfig, scheme: 'http' | 'https'): void {
    const setProtocol = scheme === 'https' ? portalUrlUtils.setHttpsProtocol : portalUrlUtils.setHttpProtocol
    const { map, portalUrl = '' } = appConfig
    // Configurations may contain only a path. Expand it, because only a full URL has a scheme to change.
    const change = (url: string) => setProtocol(portalUrlUtils.getStandardPortalUrl(url))
    if (map.portalUrl && portalUrlUtils.isSamePortalUrl(map.portalUrl, portalUrl))
      map.portalUrl = change(map.portalUrl)
    if (portalUrl) appConfig.portalUrl = change(portalUrl)
  }

  private async applyTemplate(appConfig: AppConfig): Promise<AppConfig> {
    const appId = this.getParameter('appid')
    if (appId && appInfo.isRunInPortal) {
      const template = await this._getAppConfigFromTemplateAppId(appConfig.portalUrl ?? '', appId)
      const safeConfig = enforcePortal(template, appConfig.portalUrl)
      return this._processInPortalAppProtocol(this._tryUpdateAppConfigByLocationUrl(safeConfig))
    }
    const result = await this._processNotInPortalAppProtocol(appConfig)
    if (!appId) return result
    const { portalUrl = '' } = result
    const [appData, templateData] = await this._getAppDataAddTemplateDataFromTemplateAppId(portalUrl, appId)
    const embeddedConfig = appData['appConfig'] as AppConfig | undefined
    return Object.assign(
      embeddedConfig ? enforcePortal(this._upgradeAppConfig(embeddedConfig), portalUrl) : result,
      {
        _appData: appData,
        templateConfig: templateData,
        isTemplateApp: true,
      },
    )
  }

  async _getAppConfigFromTemplateAppId(portalUrl: string, templateAppId: string): Promise<AppConfig> {
    const { appId, data } = await this._getPfbAppIdAndDataFromTemplateAppId(portalUrl, templateAppId)
    const [stored, templateConfig] = await Promise.all([
      this._getAppConfigFromAppId(portalUrl, appId),
      portalUtils.getPortal(portalUrl)!.getItemData(String(data['source'])),
    ])
    const embeddedConfig = data['appConfig'] as AppConfig | undefined
    delete data['appConfig']
    return Object.assign(this._upgradeAppConfig(embeddedConfig ?? stored), {
      _appData: data,
      templateConfig,
      isTemplateApp: true,
    })
  }

  /** Finds the application that a template is based on. The data of the template's item refers to it. */
  async _getPfbAppIdAndDataFromTemplateAppId(portalUrl: string, templateAppId: string) {
    const portal = portalUtils.getPortal(portalUrl)!
    const data = await portal.getItemData(templateAppId)
    const source = await portal.getItemData(String(data['source']))
    return { appId: String(source['appId'] ?? source['source'] ?? data['source']), data }
  }

  async _getAppDataAddTemplateDataFromTemplateAppId(portalUrl: string, templateAppId: string) {
    const portal = portalUtils.getPortal(portalUrl)!
    const data = await portal.getItemData(templateAppId)
    return [data, await portal.getItemData(String(data['source']))] as const
  }

  _getAppConfigFromAppId(portalUrl: string, appId: string): Promise<AppConfig> {
    return portalUtils.getPortal(portalUrl)!.getItemData<AppConfig>(appId)
  }

  /** Finds the portal for a configuration without one: from the page's own file, or else from the page's URL. */
  private async findPortalUrl(): Promise<string> {
    return (await this.readDefaultConfig())?.portalUrl ?? portalUrlUtils.getPortalUrlFromLocation()
  }

  /** Reads the configuration file next to the page, unless that is the one being opened. */
  private async readDefaultConfig(): Promise<AppConfig | undefined> {
    return this.configFile === defaultConfigFile
      ? undefined
      : readConfig(defaultConfigFile).catch(() => undefined)
  }

  private async addDefaultMap(appConfig: AppConfig): Promise<void> {
    const { map, portalUrl } = appConfig
    if (!portalUrl || !isWithoutMap(appConfig)) return
    // `getDefaultWebScene` creates a missing scene, but opening a configuration must not change the portal.
    if (map['3D'] && !globalThis.isBuilder) return
    map.itemId = await (map['3D']
      ? portalUtils.getDefaultWebScene(portalUrl)
      : portalUtils.getDefaultWebMap(portalUrl))
    map.portalUrl ??= portalUrl
  }

  /** Requests the web map's item early: the map is created only after the manifests have loaded. */
  private preloadMapItem({ map, portalUrl, _appData }: AppConfig): void {
    const isInSamePortal = !!portalUrl && (map.portalUrl ?? portalUrl) === portalUrl
    if (map.itemId && isInSamePortal && !map['3D'] && !_appData && !globalThis.isBuilder)
      orluneUtils.preloadItem(map.itemId)
  }

  /**
   * Replaces placeholders for the web map's title and the like in the application's titles. Widgets do this themselves.
   */
  private async replacePlaceholders(appConfig: AppConfig): Promise<void> {
    const { map, portalUrl = '' } = appConfig
    const keys = (['title', 'subtitle'] as const).filter((key) => appConfig[key]?.includes('${map.'))
    if (!keys.length) return
    const portal = portalUtils.getPortal(map.portalUrl ?? portalUrl)
    // If the item can't be loaded, the map reports why.
    const item = map.itemId ? await portal?.getItemById(map.itemId).catch(() => undefined) : undefined
    for (const key of keys) {
      const container = showMarkup(make('div'), appConfig[key])
      replaceMapPlaceholders(container, item)
      appConfig[key] = container.innerHTML
    }
  }

  private async mergeTemplate(appConfig: AppConfig): Promise<void> {
    const { portalUrl, _appData } = appConfig
    const values = _appData!['values'] as { webmap?: string } | undefined
    const item = values?.webmap
      ? await portalUtils.getPortal(appConfig.map.portalUrl ?? portalUrl ?? '')!.getItemById(values.webmap)
      : undefined
    enforcePortal(mergeTemplateAppConfigToAppConfig(appConfig, _appData!, item), portalUrl)
  }

  /**
   * Loads the manifests of all widgets. Failures are logged, and slow ones are skipped after `timeout` milliseconds.
   */
  async loadWidgetsManifest(appConfig: AppConfig, timeout = kestoConfig.timeout): Promise<AppConfig> {
    // The build merges all manifests into one file. An application can opt out of using it.
    const isMerged = appConfig._buildInfo?.widgetManifestsMerged ?? import.meta.env.PROD
    let merged: Promise<Record<string, Manifest>> | undefined
    const loads: Promise<unknown>[] = []
    shared.visitElement(appConfig, (element) => {
      if (!element.uri || element.widgets || element.manifest) return
      merged ??= isMerged ? this._loadMergedWidgetManifests() : Promise.resolve({})
      loads.push(this.loadManifest(element as WidgetElement, merged).catch((error) => console.error(error)))
    })
    await settleWithin(timeout, loads)
    return appConfig
  }

  /** Widgets that the merged file doesn't contain, such as those added later, have their own manifest. */
  private async loadManifest(
    widget: WidgetElement,
    merged: Promise<Record<string, Manifest>>,
  ): Promise<unknown> {
    const manifest = (await merged)[widget.uri!]
    return manifest ? applyManifest(widget, manifest) : this.widgetManager.loadWidgetManifest(widget)
  }

  async _loadMergedWidgetManifests(): Promise<Record<string, Manifest>> {
    try {
      return await readJSON('widgets/widgets-manifest.json')
    } catch (error) {
      console.warn(error)
      return {}
    }
  }

  async _upgradeAllWidgetsConfig(appConfig: AppConfig): Promise<void> {
    if (!appConfig.isUpgraded) return
    delete appConfig.isUpgraded
    const upgrades: Promise<unknown>[] = []
    shared.visitElement(appConfig, (element) => {
      if (!element.uri) return
      const widget = element as WidgetElement
      if (widget.config) {
        upgrades.push(
          this.widgetManager.tryLoadWidgetConfig(widget).then((upgraded) => {
            if (upgraded) widget.config = upgraded
          }),
        )
      } else widget.version = widget.manifest?.version ?? widget.version
    })
    await Promise.all(upgrades)
  }

  showError(error: Error): void {
    console.error(error)
    new Message({ text: error.message || kestoNls.configLoader.notReadable })
  }
}

async function readPortal(portalUrl: string): Promise<PortalSelf> {
  try {
    return await portalUtils.getPortalSelfInfo(portalUrl)
  } catch (cause) {
    const url = portalUrlUtils.getStandardPortalUrl(portalUrl) || portalUrl
    throw new Error(kestoNls.configLoader.noPortal.replace('${portal}', url), { cause })
  }
}

function isWithoutMap({ map }: AppConfig): boolean {
  return !map.itemId && !map.basemaps && !map.operationallayers
}

/** The portal that provides a file, or undefined if it is a plain file on a server. */
function getPortalUrl(file: string): string | undefined {
  const { origin, pathname } = new URL(file, document.baseURI)
  const path = decode(pathname)
  return /\/sharing\//i.test(path) ? portalUrlUtils.getStandardPortalUrl(origin + path) : undefined
}

/** Throws unless a file that the URL specifies is on the page's own server, or on one that the deployment allows. */
function checkOrigin(file: string): void {
  const { protocol, origin } = new URL(file, document.baseURI)
  const isAllowed = isSameOrigin(file) || kestoConfig.configOrigins?.includes(origin)
  if (!/^https?:$/.test(protocol) || !isAllowed)
    throw new Error(kestoNls.configLoader.otherServer.replace('${file}', file))
}

/** Whether a file is meant as a configuration. Services may serve files that visitors uploaded, as any type. */
function isConfigFile(file: string, headers: Headers): boolean {
  const isFromService = /\/rest\/+services\//i.test(decode(new URL(file, document.baseURI).pathname))
  const isAttachment = /^\s*attachment/i.test(headers.get('content-disposition') ?? '')
  const isJSON = /^\s*application\/json\s*(;|$)/i.test(headers.get('content-type') ?? '')
  return isJSON && !isFromService && !isAttachment
}

async function readConfig(url: string, isSpecifiedByUrl = false): Promise<AppConfig> {
  const makeError = (key: 'notReadable' | 'notJSON' | 'notAConfig', cause: unknown, line = '') =>
    new Error(kestoNls.configLoader[key].replace('${file}', () => url).replace('${line}', line), {
      cause,
    })
  const { text, headers } = await readFile(url).catch((error) => {
    throw makeError('notReadable', error)
  })
  if (isSpecifiedByUrl && !isConfigFile(url, headers))
    throw makeError('notAConfig', 'It is served as something else.')
  let stored: AppConfig & { error?: unknown }
  try {
    stored = JSON.parse(text)
  } catch (error) {
    throw makeError('notJSON', error, String(lineOfJSONError(text)))
  }
  // This is how a portal refuses an item.
  if (stored?.error) throw makeError('notReadable', stored.error)
  return stored
}

function isRecord(value: unknown): value is object {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function isSection(value: unknown): value is Section {
  const isListOf = (list: unknown, test: (entry: unknown) => boolean) =>
    list === undefined || (Array.isArray(list) && list.every(test))
  const isElement = (entry: unknown): boolean =>
    isRecord(entry) && isListOf((entry as ConfigElement).widgets, isElement)
  return (
    isRecord(value) &&
    isListOf((value as Section).widgets, isElement) &&
    isListOf((value as Section).groups, isElement)
  )
}

/** Ignores URL parameters that aren't numbers, so that the map's options stay as they are. */
function toNumber(text: string | undefined): number | undefined {
  const value = Number(text?.trim() || Number.NaN)
  return Number.isFinite(value) ? value : undefined
}

function redirectToHttps(url: string): never {
  console.info('redirect from http to https')
  location.replace(portalUrlUtils.setHttpsProtocol(url))
  throw new Redirect()
}
