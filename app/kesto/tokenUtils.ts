import config from 'corvane/config'
import IdentityManager, { type Credential, type OAuthInfo, type TokenRecord } from 'corvane/IdentityManager'
import readDescription from 'corvane/readDescription'
import request, { ServiceError } from 'corvane/request'
import appUrl from 'toolkit/appUrl'
import cookie from 'toolkit/cookie'
import parentWindow from 'toolkit/parentWindow'
import topic from 'toolkit/topic'
import Message from './controls/Message'
import portalUrlUtils from './portalUrlUtils'
import { reopened } from './reopenPage'

/** A server that gets the browser's own credentials with each request. */
interface CorsEntry {
  host: string
  withCredentials: boolean
}

type HostWindow = Window & {
  corvane?: { id?: typeof IdentityManager; config?: typeof config }
  configWindow?: Window
  previewWindow?: Window
  isBuilder?: boolean
}

const authCookie = 'pfb_auth'

/** Manages the application's credentials for portals. */
const tokenUtils = {
  portalUrl: '',
  webTierPortalUrls: [] as string[],
  _started: false,

  /** Call this once, before the first credential is needed. */
  startup(): void {
    if (this._started) return
    this._started = true
    if (this.isInConfigOrPreviewWindow()) adoptIdentityManager()
    IdentityManager.on('credential-create', ({ credential }) => {
      if (this.portalUrl && this.isValidPortalCredentialOfPortalUrl(this.portalUrl, credential)) {
        topic.publish('userSignIn', credential)
      }
    })
    IdentityManager.on('credentials-destroy', () => topic.publish('userSignOut'))
  },

  setPortalUrl(portalUrl: string): void {
    this.portalUrl = portalUrl ? portalUrlUtils.getStandardPortalUrl(portalUrl) : ''
  },

  getPortalUrl(): string {
    return this.portalUrl
  },

  getPortalCredential(portalUrl: string): Credential | null {
    const standardUrl = portalUrlUtils.getStandardPortalUrl(portalUrl)
    return IdentityManager.findCredential(portalUrlUtils.getSharingUrl(standardUrl)) ?? null
  },

  userHaveSignInPortal(portalUrl: string): boolean {
    return !!this.getPortalCredential(portalUrl)
  },

  async signInPortal(portalUrl: string, appId?: string): Promise<Credential> {
    this.registerOAuthInfo(portalUrl, appId)
    return IdentityManager.getCredential(portalUrlUtils.getSharingUrl(portalUrl))
  },

  /** Checks whether the portal remembers the user, but only after the map has loaded. */
  recognizeUser(portalUrl: string): void {
    if (reopened?.who === 'nobody') {
      IdentityManager.forgetUser(portalUrlUtils.getSharingUrl(portalUrl))
      return
    }
    const handle = topic.subscribe('mapLoaded', () => {
      handle.remove()
      void IdentityManager.recognizeUser(portalUrlUtils.getSharingUrl(portalUrl))
    })
  },

  /** Signs out users who aren't allowed to see the page's content, so that trying again asks for another sign-in. */
  signOutIfRefused(error: unknown): void {
    const isRefused = error instanceof ServiceError && error.code === 403
    if (isRefused && !this.isInConfigOrPreviewWindow()) IdentityManager.destroyCredentials()
  },

  signOutAll(): void {
    this.removePfbAuthCookie()
    IdentityManager.signOut().catch(({ message }: Error) => {
      new Message({ text: message })
      // Sign out again once the browser is online, unless the user has signed in again.
      const signOutAgain = () => IdentityManager.credentials.length || this.signOutAll()
      addEventListener('online', signOutAgain, { once: true })
    })
  },

  /** Registers a token from the page's URL, if the portal knows it. */
  async registerToken(token: string): Promise<void> {
    IdentityManager.registerToken(await this._getTokenInfo(token))
  },

  async _getTokenInfo(token: string): Promise<TokenRecord> {
    const portalUrl = this.portalUrl
    let self: { user?: { username: string }; allSSL?: boolean }
    try {
      self = await request({
        url: portalUrlUtils.getPortalSelfInfoUrl(portalUrl),
        content: { f: 'json', token },
      })
    } catch (error) {
      // The error's message may contain the URL, and so the token.
      console.error(`The token in the page's URL can't be verified: ${(error as Error).name}`)
      const isRefused = error instanceof ServiceError && (error.code === 498 || error.code === 499)
      throw new Error(kestoNls.urlParams[isRefused ? 'invalidToken' : 'validateTokenError'])
    }
    if (!self.user) throw new Error(kestoNls.urlParams.invalidToken)
    return {
      server: portalUrlUtils.getSharingUrl(portalUrl),
      ssl: !!self.allSSL,
      token,
      userId: self.user.username,
    }
  },

  isInBuilderWindow(): boolean {
    return !!globalThis.isBuilder
  },

  /** Whether the application runs in a frame of the builder. The builder's host stores the windows of these frames. */
  isInConfigOrPreviewWindow(): boolean {
    const host: HostWindow | null = parentWindow()
    return !!host && (host.configWindow === window || host.previewWindow === window)
  },

  addAuthorizedCrossOriginDomains(portalUrls: string[]): void {
    for (const portalUrl of portalUrls) {
      const host = portalUrlUtils.getServerByUrl(portalUrl)
      if (host) this._pushCorsEnabledServerInfo({ host, withCredentials: true })
    }
  },

  _pushCorsEnabledServerInfo(entry?: CorsEntry): void {
    if (entry) config.defaults.io.corsEnabledServers.push(entry)
  },

  /**
   * Whether the portal's own web server has signed the user in. Such a portal returns a token if it is requested with
   * only the browser's credentials.
   */
  async isWebTierPortal(portalUrl: string): Promise<boolean> {
    const standardUrl = portalUrlUtils.getStandardPortalUrl(portalUrl)
    const httpsUrl = portalUrlUtils.setHttpsProtocol(standardUrl)
    // From an http page, use http for an http portal, because it may not support https.
    const url = location.protocol === 'https:' || standardUrl.startsWith('https:') ? httpsUrl : standardUrl
    let response: { token?: string }
    try {
      response = await readDescription(`${url}/sharing/rest/generateToken`, { withCredentials: true })
    } catch (error) {
      console.error(error)
      throw error
    }
    if (!response.token) return false
    this.webTierPortalUrls.push(standardUrl)
    this.removePfbAuthCookie()
    try {
      const credential = await IdentityManager.getCredential(`${url}/sharing`)
      credential.token ||= response.token
      const servers = config.defaults.io.corsEnabledServers
      const index = servers.findIndex((entry) =>
        portalUrlUtils.isSameServer(hostOf(entry), credential.server),
      )
      if (index >= 0) servers.splice(index, 1)
      this._pushCorsEnabledServerInfo({
        host: portalUrlUtils.getServerByUrl(standardUrl),
        withCredentials: true,
      })
    } catch (error) {
      console.warn(error)
    }
    return true
  },

  registerOAuthInfo(portalUrl?: string, appId?: string): OAuthInfo | null {
    if (typeof portalUrl !== 'string' || !portalUrl || typeof appId !== 'string' || !appId) return null
    let info = IdentityManager.findOAuthInfo(portalUrl)
    if (!info) {
      info = {
        appId,
        expiration: 20160,
        portalUrl,
        authNamespace: '/',
        popup: true,
        popupCallbackUrl: appUrl('kesto/oauth-callback.html'),
      }
      IdentityManager.registerOAuthInfos([info])
    }
    info.appId = appId
    return info
  },

  /** The credential that the standalone builder stored in a cookie for the applications it opens. */
  kvGetCredentialFromCookie(portalUrl: string): Credential | null {
    const record = readAuthCookie()
    if (!record || !portalUrlUtils.isSameServer(record.server, portalUrl) || record.referer !== location.host)
      return null
    const expires = Number.parseInt(String(record.expires), 10)
    if (!(expires > Date.now())) {
      this.removePfbAuthCookie()
      return null
    }
    const server = `${portalUrl.replace(/\/+$/, '')}/sharing/rest`
    if (!IdentityManager.findCredential(server)) IdentityManager.registerToken({ ...record, server, expires })
    return IdentityManager.findCredential(server) ?? null
  },

  isValidPortalCredentialOfPortalUrl(portalUrl: string, credential?: Credential | null): boolean {
    return !!credential?.token && portalUrlUtils.isSamePortalUrl(credential.server, portalUrl)
  },

  _removePortalCredential(portalUrl: string): void {
    const standardUrl = portalUrlUtils.getStandardPortalUrl(portalUrl.trim())
    if (!standardUrl) return
    const isOfPortal = (credential: Credential) =>
      this.isValidPortalCredentialOfPortalUrl(standardUrl, credential)
    for (const credential of IdentityManager.credentials.filter(isOfPortal)) credential.destroy()
    IdentityManager.credentials = IdentityManager.credentials.filter((credential) => !isOfPortal(credential))
  },

  async getUserIdByToken(token?: string, portalUrl?: string): Promise<string> {
    if (typeof token !== 'string' || !token || typeof portalUrl !== 'string' || !portalUrl) {
      throw new Error('invalid parameters')
    }
    const standardUrl = portalUrlUtils.getStandardPortalUrl(portalUrl)
    const existing = IdentityManager.credentials.find(
      (entry) =>
        entry.token === token && entry.userId && portalUrlUtils.isSameServer(entry.server, standardUrl),
    )
    if (existing) return existing.userId!
    try {
      const user = await request<{ username?: string }>({
        url: portalUrlUtils.getCommunitySelfUrl(standardUrl),
        content: { f: 'json', token },
      })
      return user.username ?? ''
    } catch (error) {
      console.error((error as Error).name)
      throw new Error('fail to get userId by token')
    }
  },

  removePfbAuthCookie(): void {
    this.removeCookie(authCookie)
  },

  /** The cookie may have been set for this folder only, or for the whole host. */
  removeCookie(name: string): void {
    cookie.remove(name)
    cookie.remove(name, { path: '/' })
  },
}

export default tokenUtils

/** The server of an entry in the cross-origin list, which is either a string or a record. */
function hostOf(entry: string | { host: string }): string {
  return typeof entry === 'string' ? entry : entry.host
}

function readAuthCookie(): (TokenRecord & { referer?: string }) | null {
  const text = cookie.get(authCookie)
  if (!text) return null
  try {
    const record = JSON.parse(text)
    return typeof record === 'object' ? record : null
  } catch (error) {
    console.error(`The cookie ${authCookie} doesn't contain a credential.`, (error as Error).name)
    return null
  }
}

/** The builder and the application in its frames share their sign-ins. */
function adoptIdentityManager(): void {
  const shared = (parentWindow() as HostWindow | null)?.corvane
  if (shared?.id) IdentityManager.shareCredentialsWith(shared.id)
  if (shared?.config) config.defaults.io.corsEnabledServers = shared.config.defaults.io.corsEnabledServers
}
