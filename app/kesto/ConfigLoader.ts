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
import keepPortal from './utils/keepPortal'
import { processWidgetSetting } from './utils/manifest'
import { deleteMapOptions } from './utils/mapOptions'
import quoteMap from './utils/quoteMap'
import { mergeTemplateAppConfigToAppConfig } from './utils/template'
import { reCreateObject } from './utils/values'
import WidgetManager from './WidgetManager'
import { takeManifest } from './widgetResources'

export type UrlParams = Record<string, string | string[] | undefined>

/** Ends the loading because the page redirects to another URL. There is no error to show. */
export class Redirect extends Error {}

let instance: ConfigLoader | undefined

/** The configuration file next to the page. */
const ownConfig = 'config.json'

/** Loads the configuration that the URL specifies, and completes it with what the portal and the widgets provide. */
export default class ConfigLoader {
  configFile?: string
  rawAppConfig?: AppConfig
  appConfig?: AppConfig
  portalSelf?: PortalSelf
  loaded = false
  widgetManager = WidgetManager.getInstance()
  /** The URL that the page was opened with, including a token if it had one. */
  private openedAt = location.href

  static getInstance(urlParams?: UrlParams, options?: { versionManager: AppVersionManager }): ConfigLoader {
    return (instance ??= new ConfigLoader(urlParams ?? {}, options!.versionManager))
  }

  constructor(
    readonly urlParams: UrlParams,
    readonly versionManager: AppVersionManager,
  ) {}

  /** The value of a URL parameter, or the last one if it is repeated. */
  private parameter(name: string): string | undefined {
    const value = this.urlParams[name]
    return (Array.isArray(value) ? value.at(-1) : value) || undefined
  }

  getAppConfig(): AppConfig {
    return this.appConfig!
  }

  async loadConfig(): Promise<AppConfig> {
    console.time('Load Config')
    let loaded = await this._tryLoadConfig()
    const problem = this.checkConfig(loaded)
    if (problem) throw new Error(problem)
    this.rawAppConfig = reCreateObject(loaded)
    AppStateManager.getInstance(this.urlParams as Record<string, string>).setRawAppConfig(this.rawAppConfig)
    loaded = this._processAfterTryLoad(this._upgradeAppConfig(loaded))

    if (this.parameter('id')) {
      this.appConfig = loaded
      return this.complete(loaded, globalThis.isBuilder ? ' - Panelforge for Orlune' : '')
    }
    if (!loaded.portalUrl && isWithoutMap(loaded)) loaded.portalUrl = await this.findPortal()
    this.usePortal(loaded.portalUrl)
    await this._proesssWebTierAndSignin(loaded)
    loaded = this._processAfterTryLoad(await this.applyTemplate(loaded))
    this.appConfig = loaded
    await this.findMap(loaded)
    return this.complete(loaded)
  }

  /**
   * Prepares a configuration for a host that sends whole ones. `complete` is the one to send. `stored` is the given
   * one, upgraded to the current version but without anything that the page adds.
   */
  async prepare(given: AppConfig): Promise<{ stored: AppConfig; complete: AppConfig }> {
    const problem = this.checkConfig(given)
    if (problem) throw new Error(problem)
    const complete = this.upgrade(reCreateObject(given))
    const { oldPfbVersion: _before, isUpgraded: _flag, ...stored } = reCreateObject(complete)
    complete.portalUrl ??= await this.findPortal()
    this.usePortal(complete.portalUrl)
    this.addNeedValues(complete)
    await Promise.all([this.askPortal(complete), this.loadWidgetsManifest(complete)])
    await this._upgradeAllWidgetsConfig(complete)
    // Show this message last: the error of a failed start would cover it.
    this.tellOfNewer(given)
    return { stored, complete }
  }

  /** Gets whatever the configuration doesn't specify from its portal. */
  private async askPortal(loaded: AppConfig): Promise<void> {
    this.portalSelf = await readPortal(loaded.portalUrl!)
    loaded.geometryService ||= this.portalSelf.helperServices?.['geometry']?.url
    await this.findMap(loaded)
  }

  private async complete(loaded: AppConfig, titleSuffix = ''): Promise<AppConfig> {
    this.expectMap(loaded)
    await this.quoteMap(loaded)
    await this.loadWidgetsManifest(loaded)
    if (loaded._appData) await this.mergeTemplate(loaded)
    await this._upgradeAllWidgetsConfig(loaded)
    this.loaded = true
    if (loaded.title) document.title = stripHTML(loaded.title) + titleSuffix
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
    if (this.parameter('id') === 'stemapp') {
      this.urlParams['config'] = ownConfig
      delete this.urlParams['id']
    }
    const file = this.parameter('config')
    const id = this.parameter('id')
    if (!file && id) return this.loadFromItem(id)
    this.configFile = file ?? ownConfig
    // Anyone can create such a URL, and the file that it points to decides where requests and tokens go.
    if (file) checkPlace(file)
    const read = await readConfig(this.configFile, !!file)
    const loaded = keepPortal(read, file && portalOf(file))
    this.usePortal(loaded.portalUrl)
    const token = this.parameter('token')
    if (token) await this.takeToken(token)
    return loaded
  }

  /** Signs in with the token, and removes it from the URL. There, it would get into links and survive signing out. */
  private async takeToken(token: string): Promise<void> {
    await tokenUtils.registerToken(token)
    // Don't use the token again. If its user is denied access, trying again should ask for another sign-in.
    delete this.urlParams['token']
    const { pathname, search, hash } = location
    const others = search
      .slice(1)
      .split('&')
      .filter((one) => decode(one.split('=')[0]!) !== 'token')
    const rest = others.length ? `?${others.join('&')}` : ''
    history.replaceState(history.state, '', pathname + rest + hash)
  }

  private async loadFromItem(id: string): Promise<AppConfig> {
    appInfo.isRunInPortal = true
    const portalUrl = portalUrlUtils.getPortalUrlFromLocation()
    this.usePortal(portalUrl)
    const token = this.parameter('token')
    if (token) await this.takeToken(token).catch((error) => this.showError(error))
    const [self, own] = await Promise.all([readPortal(portalUrl), this.readOwn()])
    this.portalSelf = self
    if (self.allSSL && location.protocol === 'http:') redirectToHttps(this.openedAt)
    // Private items can only be read once the portal knows the user.
    await this._processSignIn(portalUrl, false, own?.appId)
    const item = await this._getAppConfigFromAppId(portalUrl, id)
    const stored = keepPortal(item, portalUrlUtils.getStandardPortalUrl(portalUrl))
    return this._processInPortalAppProtocol(this._tryUpdateAppConfigByLocationUrl(stored))
  }

  /** Why a configuration can't be used, or undefined if it can. */
  checkConfig(loaded: unknown): string | undefined {
    const texts = kestoNls.configLoader
    if (!isRecord(loaded)) return texts['notAConfig']
    const { map, theme = {}, widgetOnScreen = {}, widgetPool = {} } = loaded as Partial<AppConfig>
    if (!map) return texts['noMap']
    const isSound = isRecord(map) && isRecord(theme) && isSection(widgetOnScreen) && isSection(widgetPool)
    return isSound ? undefined : texts['notAConfig']
  }

  _upgradeAppConfig(loaded: AppConfig): AppConfig {
    this.tellOfNewer(loaded)
    return this.upgrade(loaded)
  }

  private tellOfNewer({ pfbVersion: stored }: AppConfig): void {
    if (!stored || this.versionManager.versions.some((entry) => entry.version === stored)) return
    const text = kestoNls.configLoader.newerVersion
    new Message({ text: text.replace('${version}', String(stored)) })
  }

  private upgrade(loaded: AppConfig): AppConfig {
    const stored = loaded.pfbVersion
    const manager = this.versionManager
    if (manager.getVersionIndex(stored) === manager.getVersionIndex(pfbVersion)) return loaded
    const upgraded = manager.upgrade(reCreateObject(loaded), stored, pfbVersion)
    Object.assign(upgraded, { pfbVersion, oldPfbVersion: stored, isUpgraded: true })
    return upgraded
  }

  /** Runs after the upgrade, and again after `applyTemplate`. The second run changes nothing that is already set. */
  _processAfterTryLoad(loaded: AppConfig): AppConfig {
    this._processUrlParams(loaded)
    this.processProxy(loaded)
    this.addNeedValues(loaded)
    return loaded
  }

  _processUrlParams(loaded: AppConfig): void {
    const { map } = loaded
    const itemId = this.parameter('itemid') ?? this.parameter('webmap')
    if (itemId && itemId !== map.itemId) {
      if (map.mapOptions) deleteMapOptions(map.mapOptions)
      map.itemId = itemId
    }
    const mode = this.parameter('mode')
    if (mode === 'config' || mode === 'preview') loaded.mode = mode
    map.mapOptions ??= {}
    const scale = toNumber(this.parameter('scale'))
    if (scale !== undefined) map.mapOptions.scale = scale
    const level = toNumber(this.parameter('level') ?? this.parameter('zoom'))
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
  addNeedValues(loaded: AppConfig): void {
    const taken = new Set<string>(['map'])
    const nameless: { id: string }[] = []
    shared.visitElement(loaded, (element) => {
      if (element.id && !taken.has(element.id)) taken.add(element.id)
      else nameless.push(element)
    })
    let next = 0
    for (const element of nameless) {
      do next++
      while (taken.has(`_${next}`))
      element.id = `_${next}`
      taken.add(element.id)
    }
    shared.visitElement(loaded, (element) => {
      if (element.uri) processWidgetSetting(element as WidgetElement)
    })
  }

  async _proesssWebTierAndSignin(loaded: AppConfig): Promise<void> {
    if (!loaded.portalUrl) return
    this.portalSelf = await readPortal(loaded.portalUrl)
    const isWebTier = await this._processWebTier(loaded)
    await this._processSignIn(loaded.portalUrl, isWebTier)
  }

  async _processWebTier({ isWebTier, portalUrl = '' }: AppConfig): Promise<boolean> {
    if (!isWebTier) return false
    tokenUtils.addAuthorizedCrossOriginDomains([portalUrl])
    await tokenUtils.isWebTierPortal(portalUrl)
    const credential = tokenUtils.getPortalCredential(portalUrl)
    if (credential?.ssl && location.protocol === 'http:' && !tokenUtils.isInConfigOrPreviewWindow())
      redirectToHttps(this.openedAt)
    return true
  }

  async _processSignIn(
    portalUrl: string,
    isWebTier: boolean,
    appId = this.rawAppConfig?.appId,
  ): Promise<void> {
    const server = portalUrlUtils.getSharingUrl(portalUrl)
    const isFramed = tokenUtils.isInBuilderWindow() || tokenUtils.isInConfigOrPreviewWindow()
    if (!isFramed && this.portalSelf?.supportsOAuth && appId && !isWebTier)
      tokenUtils.registerOAuthInfo(portalUrl, appId)
    if (IdentityManager.findOAuthInfo(server)) tokenUtils.recogniseUser(portalUrl)
    else await IdentityManager.checkSignInStatus(server).catch(() => undefined)
    if (appInfo.isRunInPortal) return
    tokenUtils.kvGetCredentialFromCookie(portalUrlUtils.getStandardPortalUrl(portalUrl))
    this.portalSelf = await readPortal(portalUrl)
  }

  /** On the online portal, the portal in the page's URL replaces the one in the configuration. */
  _tryUpdateAppConfigByLocationUrl(loaded: AppConfig): AppConfig {
    const file = this.parameter('config') ?? ''
    if (file.includes('/sharing/rest/content/items/') && portalUrlUtils.isOnline(file)) return loaded
    const here = portalUrlUtils.getStandardPortalUrl(portalUrlUtils.getPortalUrlFromLocation())
    if (!portalUrlUtils.isOnline(here)) {
      loaded.portalUrl ??= here
      return loaded
    }
    const portalUrl = portalUrlUtils.updateUrlProtocolByOtherUrl(here, loaded.portalUrl ?? here)
    if (
      loaded.map.portalUrl &&
      portalUrlUtils.isSamePortalUrl(loaded.map.portalUrl, loaded.portalUrl ?? '')
    ) {
      loaded.map.portalUrl = portalUrl
    }
    loaded.portalUrl = portalUrl
    if (loaded.httpProxy?.url) loaded.httpProxy.url = portalUrlUtils.getPortalProxyUrl(portalUrl)
    return loaded
  }

  async _processInPortalAppProtocol(loaded: AppConfig): Promise<AppConfig> {
    const { portalUrl = '' } = loaded
    const self = await readPortal(portalUrl)
    const needsHttps = self.access === 'private' ? /^https:/i.test(portalUrl) : !!self.allSSL
    if (location.protocol === 'https:') this._changePortalUrlProtocol(loaded, 'https')
    else if (needsHttps) redirectToHttps(this.openedAt)
    else this._changePortalUrlProtocol(loaded, 'http')
    return loaded
  }

  async _processNotInPortalAppProtocol(loaded: AppConfig): Promise<AppConfig> {
    if (!loaded.portalUrl) return loaded
    const self = await readPortal(loaded.portalUrl)
    if (self.allSSL || location.protocol === 'https:') this._changePortalUrlProtocol(loaded, 'https')
    const isSecure = /^https:/i.test(loaded.portalUrl)
    if (isSecure && location.protocol !== 'https:' && !tokenUtils.isInConfigOrPreviewWindow())
      redirectToHttps(this.openedAt)
    return loaded
  }

  _changePortalUrlProtocol(loaded: AppConfig, scheme: 'http' | 'https'): void {
    const set = scheme === 'https' ? portalUrlUtils.setHttpsProtocol : portalUrlUtils.setHttpProtocol
    const { map, portalUrl = '' } = loaded
    // Configurations may contain only a path. Expand it, because only a full URL has a scheme to change.
    const change = (address: string) => set(portalUrlUtils.getStandardPortalUrl(address))
    if (map.portalUrl && portalUrlUtils.isSamePortalUrl(map.portalUrl, portalUrl))
      map.portalUrl = change(map.portalUrl)
    if (portalUrl) loaded.portalUrl = change(portalUrl)
  }

  private async applyTemplate(loaded: AppConfig): Promise<AppConfig> {
    const appId = this.parameter('appid')
    if (appId && appInfo.isRunInPortal) {
      const template = await this._getAppConfigFromTemplateAppId(loaded.portalUrl ?? '', appId)
      const own = keepPortal(template, loaded.portalUrl)
      return this._processInPortalAppProtocol(this._tryUpdateAppConfigByLocationUrl(own))
    }
    const result = await this._processNotInPortalAppProtocol(loaded)
    if (!appId) return result
    const { portalUrl = '' } = result
    const [appData, templateData] = await this._getAppDataAddTemplateDataFromTemplateAppId(portalUrl, appId)
    const own = appData['appConfig'] as AppConfig | undefined
    return Object.assign(own ? keepPortal(this._upgradeAppConfig(own), portalUrl) : result, {
      _appData: appData,
      templateConfig: templateData,
      isTemplateApp: true,
    })
  }

  async _getAppConfigFromTemplateAppId(portalUrl: string, templateAppId: string): Promise<AppConfig> {
    const { appId, data } = await this._getPfbAppIdAndDataFromTemplateAppId(portalUrl, templateAppId)
    const [stored, templateConfig] = await Promise.all([
      this._getAppConfigFromAppId(portalUrl, appId),
      portalUtils.getPortal(portalUrl)!.getItemData(String(data['source'])),
    ])
    const own = data['appConfig'] as AppConfig | undefined
    delete data['appConfig']
    return Object.assign(this._upgradeAppConfig(own ?? stored), {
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

  /** The portal for a configuration without one: that of the page's own file, or else the one that hosts the page. */
  private async findPortal(): Promise<string> {
    return (await this.readOwn())?.portalUrl ?? portalUrlUtils.getPortalUrlFromLocation()
  }

  /** Reads the configuration file next to the page, unless that is the one being opened. */
  private async readOwn(): Promise<AppConfig | undefined> {
    return this.configFile === ownConfig ? undefined : readConfig(ownConfig).catch(() => undefined)
  }

  private async findMap(loaded: AppConfig): Promise<void> {
    const { map, portalUrl } = loaded
    if (!portalUrl || !isWithoutMap(loaded)) return
    // If a portal has no scene, this would create one. Opening a configuration must not change anything.
    if (map['3D'] && !globalThis.isBuilder) return
    map.itemId = await (map['3D']
      ? portalUtils.getDefaultWebScene(portalUrl)
      : portalUtils.getDefaultWebMap(portalUrl))
    map.portalUrl ??= portalUrl
  }

  /** Requests the web map's item early: the map is created only after the manifests have loaded. */
  private expectMap({ map, portalUrl, _appData }: AppConfig): void {
    const isOwn = !!portalUrl && (map.portalUrl ?? portalUrl) === portalUrl
    if (map.itemId && isOwn && !map['3D'] && !_appData && !globalThis.isBuilder)
      orluneUtils.expectItem(map.itemId)
  }

  /**
   * Replaces placeholders for the web map's title and the like in the application's titles. Widgets do this themselves.
   */
  private async quoteMap(loaded: AppConfig): Promise<void> {
    const { map, portalUrl = '' } = loaded
    const quoting = (['title', 'subtitle'] as const).filter((key) => loaded[key]?.includes('${map.'))
    if (!quoting.length) return
    const portal = portalUtils.getPortal(map.portalUrl ?? portalUrl)
    // If the item can't be loaded, the map reports why.
    const item = map.itemId ? await portal?.getItemById(map.itemId).catch(() => undefined) : undefined
    for (const key of quoting) {
      const words = showMarkup(make('div'), loaded[key])
      quoteMap(words, item)
      loaded[key] = words.innerHTML
    }
  }

  private async mergeTemplate(loaded: AppConfig): Promise<void> {
    const { portalUrl, _appData } = loaded
    const values = _appData!['values'] as { webmap?: string } | undefined
    const item = values?.webmap
      ? await portalUtils.getPortal(loaded.map.portalUrl ?? portalUrl ?? '')!.getItemById(values.webmap)
      : undefined
    keepPortal(mergeTemplateAppConfigToAppConfig(loaded, _appData!, item), portalUrl)
  }

  /**
   * Loads the manifests of all widgets. Failures are logged, and slow ones are skipped after `patience` milliseconds.
   */
  async loadWidgetsManifest(loaded: AppConfig, patience = kestoConfig.timeout): Promise<AppConfig> {
    // The build merges all manifests into one file. An application can opt out of using it.
    const isMerged = loaded._buildInfo?.widgetManifestsMerged ?? import.meta.env.PROD
    let merged: Promise<Record<string, Manifest>> | undefined
    const loads: Promise<unknown>[] = []
    shared.visitElement(loaded, (element) => {
      if (!element.uri || element.widgets || element.manifest) return
      merged ??= isMerged ? this._loadMergedWidgetManifests() : Promise.resolve({})
      loads.push(this.loadManifest(element as WidgetElement, merged).catch((error) => console.error(error)))
    })
    await settleWithin(patience, loads)
    return loaded
  }

  /** Widgets that the merged file doesn't contain, such as those added later, have their own manifest. */
  private async loadManifest(
    widget: WidgetElement,
    merged: Promise<Record<string, Manifest>>,
  ): Promise<unknown> {
    const manifest = (await merged)[widget.uri!]
    return manifest ? takeManifest(widget, manifest) : this.widgetManager.loadWidgetManifest(widget)
  }

  async _loadMergedWidgetManifests(): Promise<Record<string, Manifest>> {
    try {
      return await readJSON('widgets/widgets-manifest.json')
    } catch (error) {
      console.warn(error)
      return {}
    }
  }

  async _upgradeAllWidgetsConfig(loaded: AppConfig): Promise<void> {
    if (!loaded.isUpgraded) return
    delete loaded.isUpgraded
    const upgrades: Promise<unknown>[] = []
    shared.visitElement(loaded, (element) => {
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
    const portal = portalUrlUtils.getStandardPortalUrl(portalUrl) || portalUrl
    throw new Error(kestoNls.configLoader.noPortal.replace('${portal}', portal), { cause })
  }
}

function isWithoutMap({ map }: AppConfig): boolean {
  return !map.itemId && !map.basemaps && !map.operationallayers
}

/** The portal that provides a file, or undefined if it is a plain file on a server. */
function portalOf(file: string): string | undefined {
  const { origin, pathname } = new URL(file, document.baseURI)
  const path = decode(pathname)
  return /\/sharing\//i.test(path) ? portalUrlUtils.getStandardPortalUrl(origin + path) : undefined
}

/** Throws unless a file that the URL specifies is on the page's own server, or on one that the deployment allows. */
function checkPlace(file: string): void {
  const { protocol, origin } = new URL(file, document.baseURI)
  const isKnown = isSameOrigin(file) || kestoConfig.configOrigins?.includes(origin)
  if (!/^https?:$/.test(protocol) || !isKnown)
    throw new Error(kestoNls.configLoader.otherServer.replace('${file}', file))
}

/** Whether a file is meant as a configuration. Services may serve files that visitors uploaded, as any type. */
function isMeant(file: string, headers: Headers): boolean {
  const isStored = /\/rest\/+services\//i.test(decode(new URL(file, document.baseURI).pathname))
  const isAttached = /^\s*attachment/i.test(headers.get('content-disposition') ?? '')
  const isJSON = /^\s*application\/json\s*(;|$)/i.test(headers.get('content-type') ?? '')
  return isJSON && !isStored && !isAttached
}

async function readConfig(address: string, isNamed = false): Promise<AppConfig> {
  const fail = (key: 'notReadable' | 'notJSON' | 'notAConfig', cause: unknown, line = '') =>
    new Error(kestoNls.configLoader[key].replace('${file}', () => address).replace('${line}', line), {
      cause,
    })
  const { text, headers } = await readFile(address).catch((error) => {
    throw fail('notReadable', error)
  })
  if (isNamed && !isMeant(address, headers)) throw fail('notAConfig', 'It is served as something else.')
  let stored: AppConfig & { error?: unknown }
  try {
    stored = JSON.parse(text)
  } catch (error) {
    throw fail('notJSON', error, String(lineOfJSONError(text)))
  }
  // This is how a portal refuses an item.
  if (stored?.error) throw fail('notReadable', stored.error)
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

function redirectToHttps(address: string): never {
  console.info('redirect from http to https')
  location.replace(portalUrlUtils.setHttpsProtocol(address))
  throw new Redirect()
}
