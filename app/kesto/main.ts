import config from 'corvane/config'
import IdentityManager from 'corvane/IdentityManager'
import { type RequestOptions, setRequestPreCallback } from 'corvane/request'
import decode from 'toolkit/decode'
import dropStrayTaps from 'toolkit/dropStrayTaps'
import topic from 'toolkit/topic'
import ConfigManager from './ConfigManager'
import DataManager from './DataManager'
import LayoutManager from './LayoutManager'
import reloadOnUserChange, { handleSignOuts } from './reloadOnUserChange'
import shared from './shared/utils'
import tokenUtils from './tokenUtils'
import { getAncestorWindow } from './utils/dom'
import './css/kesto-theme.css'

const defaults: KestoConfig = {
  loadingId: 'main-loading',
  loadingImageId: 'app-loading',
  loadingGifId: 'loading-gif',
  layoutId: 'kesto-layout-manager',
  mapId: 'map',
  mainPageId: 'main-page',
  timeout: 5000,
  breakPoints: [600, 1280],
}

// Settings for all requests and pages of the application. They apply as soon as this module has loaded.
config.defaults.io.timeout = 180000
config.defaults.map.pageReady = new Promise<void>((resolve) => {
  topic.subscribe('preloadWidgetsLoaded', resolve)
})
IdentityManager.setProtocolErrorHandler(() => true)
/** A page inside a secure one counts as secure. */
const isSecure = getAncestorWindow().location.protocol === 'https:'
setRequestPreCallback(beforeRequest)
if (isSecure) upgradeRequests()
globalThis.pfbVersion = '2.0'
globalThis.productVersion = 'Online 2.0'
globalThis.kestoConfig = { ...defaults, ...globalThis.kestoConfig }
window.addEventListener('mousedown', swallowMiddleButton, { capture: true })
window.addEventListener('keydown', hideCompositionKeys, { capture: true })
dropStrayTaps()
addTextMethods()

/** Starts the application, once. */
export function initApp(): void {
  console.info('kesto starts')
  const urlParams = parseQuery(location.search)
  setBreakPoint(urlParams['mobileBreakPoint'])
  tokenUtils.startup()
  if (tokenUtils.isInConfigOrPreviewWindow()) handleSignOuts()
  else reloadOnUserChange()
  DataManager.getInstance()
  setVisible(kestoConfig.loadingId, false)
  setVisible(kestoConfig.mainPageId, true)
  const { mapId, layoutId } = kestoConfig
  const layoutManager = LayoutManager.getInstance({ mapId, urlParams }, layoutId)
  const configManager = ConfigManager.getInstance(urlParams)
  layoutManager.startup()
  void configManager.loadConfig()
}

/** Decodes URL parameters, which are split at the first "=". Repeated parameters become a list. */
export function parseQuery(search: string): Record<string, string | string[]> {
  const record: Record<string, string | string[]> = {}
  for (const pair of search.replace(/^\?/, '').split('&')) {
    if (!pair) continue
    const [, name, value = ''] = /^([^=]*)=?(.*)$/s.exec(pair)!
    const key = decode(name!)
    const earlier = record[key]
    record[key] = earlier === undefined ? decode(value) : [earlier, decode(value)].flat()
  }
  return record
}

function setBreakPoint(parameter: string | string[] | undefined): void {
  if (parameter === undefined) return
  const width = Number.parseInt(String([parameter].flat()[0]), 10)
  if (Number.isNaN(width)) console.error('mobileBreakPoint URL parameter must be a number.')
  else kestoConfig.breakPoints[0] = width
}

function setVisible(id: string, isShown: boolean): void {
  const element = document.getElementById(id)
  if (element) element.style.display = isShown ? 'block' : 'none'
}

export function beforeRequest(options: RequestOptions, secure = isSecure): RequestOptions {
  if (options.content?.['printFlag']) options.timeout = 300000
  if (secure) options.url = options.url.replace(/^https?:\/\//i, '//')
  // Only hosted feature services support queries for related records.
  if (options.url.includes('/queryRelatedRecords?') && !shared.isHostedService(options.url)) {
    options.url = options.url.replace('FeatureServer', 'MapServer')
  }
  return options
}

/** Makes the browser use https for everything that it loads: tiles, images, sockets, and requests from widgets. */
function upgradeRequests(): void {
  const rule = document.createElement('meta')
  rule.httpEquiv = 'Content-Security-Policy'
  rule.content = 'upgrade-insecure-requests'
  document.head.append(rule)
}

function swallowMiddleButton(event: MouseEvent): void {
  if (event.button !== 1) return
  event.preventDefault()
  event.stopPropagation()
}

/**
 * Enter and Escape also end the composition of a word, such as in Chinese. Hide them from fields and dialogs, which
 * would handle them, too.
 */
function hideCompositionKeys(event: KeyboardEvent): void {
  // Safari fires the event after the composition has ended, but with the same code. Phones use this code for letters.
  if (event.keyCode === 229 && /^(Enter|Escape|Tab|Arrow|Page)/.test(event.key))
    event.stopImmediatePropagation()
}

/** Adds string methods that widgets from outside use. The application's own code uses the standard ones. */
function addTextMethods(): void {
  for (const [name, method] of [
    ['startWith', 'startsWith'],
    ['endWith', 'endsWith'],
  ] as const) {
    if (name in String.prototype) continue
    Object.defineProperty(String.prototype, name, {
      value(this: string, part: string) {
        return this[method](part)
      },
      configurable: true,
      writable: true,
    })
  }
}
