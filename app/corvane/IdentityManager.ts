import Evented, { type ArgumentsOf } from 'toolkit/Evented'
import settleWithin from 'toolkit/settleWithin'
import withTimeout from 'toolkit/withTimeout'
import config from './config'
import Credential, { type TokenRecord } from './identity/Credential'
import {
  acceptResponse,
  endSession,
  type Grant,
  type OAuthInfo,
  openSignIn,
  showSignIn,
  signInSilently,
} from './identity/oauth'
import { SignInCanceled } from './identity/SignInCanceled'
import { belongsTo, isPortal, rootOf, rootUrl } from './identity/servers'
import type { SignInPrompt, SignInRequest } from './identity/signInDialog'
import type ServiceError from './io/ServiceError'
import { prepare, send } from './io/send'
import { isSameHost, parseUrl } from './urlUtils'

export type { Credential, OAuthInfo, TokenRecord }
export { SignInCanceled }

/** How to get a token for a server. */
export interface ServerInfo {
  server: string
  tokenServiceUrl?: string
  /** The portal whose users can sign in to the server. */
  owningSystemUrl?: string
  /** Minutes until a token expires. */
  shortLivedTokenValidity?: number
}

export interface CredentialOptions {
  /** Don't ask the user to sign in. If there is no other way, the call fails. */
  isSilent?: boolean
  /** A token that a server has rejected, so that a different one is needed. */
  failedToken?: string
}

interface IdentityEvents {
  'credential-create': { credential: Credential }
  /** Fired before signing out. Promises added to `pendingWork` get a short time to finish in the user's name. */
  'signing-out': { pendingWork: Promise<unknown>[] }
  'credentials-destroy': object
}

/** Milliseconds that an edit waits at most for the server to learn who the user is. */
const identificationTimeout = 10_000
/** Milliseconds that signing out waits at most for unsaved work. */
const signOutTimeout = 3000

type ProtocolErrorHandler = (mismatch: { resourceUrl: string; serverInfo: ServerInfo }) => boolean

/**
 * Knows who the user is on each server. Tokens are only kept in memory, and only sent to the server that they are for.
 */
export class IdentityManager extends Evented<IdentityEvents> {
  readonly declaredClass = 'corvane.IdentityManager'
  /** Replaces the standard sign-in dialog. */
  signInPrompt: SignInPrompt | null = null
  /**
   * Gives each user a new page. Called when the user has signed out, or when another one has signed in at `server`.
   * Without it, the next user continues with the same page.
   */
  reloadForNextUser: ((server?: string) => void) | null = null

  #credentials: Credential[] = []
  /** The user that this page belongs to on each server, by the server's root. Signing out doesn't change that. */
  #owners = new Map<string, string>()
  #oAuthInfos: OAuthInfo[] = []
  #serverInfos: ServerInfo[] = []
  /** Credentials being requested, so that requests that fail together ask the user only once. */
  #pending = new Map<string, Promise<Credential>>()
  /** Sessions that still have to be ended at their portals. */
  #sessions = new Map<OAuthInfo, Credential>()
  /** Users that portals recognize from an earlier session. Each is used only once, and signing out clears them. */
  #silentGrants = new Map<string, Promise<Grant | null | undefined>>()
  /** Servers where the user declined to sign in. Failed requests don't ask again there, but `getCredential` does. */
  #declined = new Set<string>()
  #isProtocolAccepted: ProtocolErrorHandler = () => false
  /** The manager of the page around this one, if both share their credentials. */
  #sharedManager: IdentityManager | null = null
  /** Servers that want to know who the user is, by their roots. `running` is the current attempt to tell them. */
  #identifications = new Map<string, { url: string; running: Promise<void> | null }>()

  constructor() {
    super()
    this.on('credential-create', ({ credential }) => {
      if (isPortal(credential.server))
        for (const { url } of this.#identifications.values()) void this.identifyUser(url)
    })
  }

  get credentials(): Credential[] {
    return this.#credentials
  }

  set credentials(list: Credential[]) {
    // Keep the same array, because another page may share it.
    this.#credentials.splice(0, this.#credentials.length, ...list)
  }

  /** From now on, this page shares its credentials with that of `other`: users sign in and out of both together. */
  shareCredentialsWith(other: IdentityManager): void {
    if (other === this || other === this.#sharedManager) return
    this.#sharedManager = other
    this.#credentials = other.credentials
    other.on('credential-create', (event) => this.emit('credential-create', event))
    other.on('signing-out', (event) => this.emit('signing-out', event))
    other.on('credentials-destroy', (event) => this.emit('credentials-destroy', event))
  }

  findCredential(url: string, userId?: string): Credential | undefined {
    const matches = (credential: Credential) =>
      (!userId || credential.userId === userId) &&
      [credential.server, ...credential.resources].some((server) => belongsTo(url, server))
    // Prefer the last one that fits, because it is the user's latest choice.
    return this.#credentials.findLast(matches)
  }

  registerToken(record: TokenRecord): Credential {
    const existing = this.#credentials.find(
      (entry) => rootOf(entry.server) === rootOf(record.server) && entry.userId === record.userId,
    )
    if (existing) {
      const { token, expires, ssl = existing.ssl, resources = [] } = record
      Object.assign(existing, { token, expires, ssl })
      existing.resources = [...new Set([...existing.resources, ...resources])]
      return existing
    }
    const [root, user] = [rootOf(record.server), record.userId?.toLowerCase()]
    const owner = this.#owners.get(root)
    if (this.reloadForNextUser && owner && user && owner !== user) {
      this.destroyCredentials()
      this.reloadForNextUser(record.server)
      throw new SignInCanceled()
    }
    if (user) this.#owners.set(root, user)
    const credential = new Credential(record, (removed) => this.#remove(removed))
    this.#credentials.push(credential)
    this.#declined.clear()
    this.#announce('credential-create', { credential })
    return credential
  }

  /** The credential for a URL. The user is only asked to sign in if there is no other way. */
  async getCredential(url: string, options: CredentialOptions = {}): Promise<Credential> {
    const cached = this.findCredential(url)
    if (cached && cached.token !== options.failedToken && !cached.isExpired) return cached
    const key = `${options.isSilent ? 'silent' : 'asking'} ${rootOf(url)}`
    let pending = this.#pending.get(key)
    if (pending && !options.isSilent) showSignIn()
    if (!pending) {
      pending = this.#obtain(url, options).finally(() => this.#pending.delete(key))
      this.#pending.set(key, pending)
    }
    return pending
  }

  /** Checks whether the user is signed in, without asking them. Rejects if they aren't. */
  checkSignInStatus(url: string): Promise<Credential> {
    return this.getCredential(url, { isSilent: true })
  }

  /**
   * Lets a server know who is signed in at its portal, now and after each sign-in, even if it also serves anonymous
   * users. The user isn't asked. This never fails: if it doesn't work, the user is anonymous there.
   */
  identifyUser(url: string): Promise<void> {
    const root = rootOf(url)
    const identification = this.#identifications.get(root) ?? { url, running: null }
    this.#identifications.set(root, identification)
    identification.running ??= withTimeout(identificationTimeout, this.#identify(url))
      .catch((error) => console.warn(`${hostOf(url)} doesn't know who is signed in.`, error))
      .finally(() => (identification.running = null))
    return identification.running
  }

  /**
   * Signs in the user whom a portal remembers. If the connection breaks, asks the portal again. Nothing else does that,
   * because some portals never respond, and every request and every sign-in would have to wait for them.
   */
  async recognizeUser(url: string): Promise<void> {
    const root = rootOf(url)
    await this.checkSignInStatus(url).catch(() => undefined)
    for (const delay of [3000, 10_000]) {
      await new Promise((resolve) => setTimeout(resolve, delay))
      if (this.#silentGrants.get(root) !== noResponse || this.findCredential(url)) return
      this.#silentGrants.delete(root)
      await this.checkSignInStatus(url).catch(() => undefined)
    }
  }

  /** Ignores a portal's earlier session, because its user has left the page. The next user can still sign in. */
  forgetUser(url: string): void {
    this.#silentGrants.set(rootOf(url), noGrant)
  }

  /** Whether the user is being asked to sign in. */
  get isPrompting(): boolean {
    return [...this.#pending.keys()].some((key) => key.startsWith('asking'))
  }

  /** Allows asking users again who declined to sign in, because they retry something that requires it. */
  allowPrompts(): void {
    this.#declined.clear()
  }

  registerServers(infos: ServerInfo[]): void {
    for (const info of infos) if (!this.findServerInfo(info.server)) this.#serverInfos.push(info)
  }

  findServerInfo(url: string): ServerInfo | undefined {
    return this.#serverInfos.find((info) => rootOf(info.server) === rootOf(url))
  }

  registerOAuthInfos(infos: OAuthInfo[]): void {
    for (const info of infos) {
      const index = this.#oAuthInfos.findIndex(
        (existing) => rootOf(existing.portalUrl) === rootOf(info.portalUrl),
      )
      if (index < 0) this.#oAuthInfos.push(info)
      else this.#oAuthInfos[index] = info
    }
  }

  findOAuthInfo(url: string): OAuthInfo | undefined {
    const found = this.#oAuthInfos.find((info) => belongsTo(url, info.portalUrl))
    return found ?? this.#sharedManager?.findOAuthInfo(url)
  }

  /** Takes the URL fragment from the sign-in's callback page. Responses that this page didn't request are ignored. */
  setOAuthResponseHash(hash: string): void {
    if (!acceptResponse(hash)) console.warn('This page received a sign-in response that it did not request.')
  }

  /**
   * Called when a token that was fetched over HTTPS would be sent over HTTP. The handler returns true to allow that.
   */
  setProtocolErrorHandler(handler: ProtocolErrorHandler): void {
    this.#isProtocolAccepted = handler
  }

  /**
   * Signs out here and at the portals. Rejects if a portal can't be reached. If `reloadForNextUser` is set,
   * calls that instead.
   */
  async signOut(): Promise<void> {
    for (const credential of this.#credentials) {
      const info = this.findOAuthInfo(credential.server)
      if (info) this.#sessions.set(info, credential)
    }
    if (this.reloadForNextUser) {
      this.reloadForNextUser()
      return
    }
    await this.signOutLocally()
    await this.endSessions()
  }

  /** Ends the portal sessions of the user who has signed out here. */
  async endSessions(): Promise<void> {
    const end = async ([info, credential]: [OAuthInfo, Credential]) => {
      await endSession(info, credential)
      this.#sessions.delete(info)
    }
    await Promise.all([...this.#sessions].map(end))
  }

  /** Signs out on this page only, after the user's pending work has finished. */
  async signOutLocally(): Promise<void> {
    const pendingWork: Promise<unknown>[] = []
    this.#announce('signing-out', { pendingWork })
    if (pendingWork.length) await settleWithin(signOutTimeout, pendingWork)
    this.destroyCredentials()
  }

  destroyCredentials(): void {
    this.#declined.clear()
    for (const root of this.#silentGrants.keys()) this.#silentGrants.set(root, noGrant)
    this.#credentials.splice(0)
    this.#announce('credentials-destroy', {})
  }

  /** After a server has rejected a request: returns a different credential than the one used, or null. */
  async _replaceCredential(
    url: string,
    options: { failedToken?: string; isSilent?: boolean; signal: AbortSignal },
  ): Promise<Credential | null> {
    const { failedToken, signal } = options
    const isSilent = options.isSilent || this.#rootsOf(url).some((root) => this.#declined.has(root))
    const aborted = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    })
    try {
      return await Promise.race([this.getCredential(url, { isSilent, failedToken }), aborted])
    } catch (error) {
      if (signal.aborted) throw signal.reason
      if (!isSilent && error instanceof SignInCanceled) {
        const roots = this.#rootsOf(url)
        const hasExpired = ({ server, token, isExpired }: Credential) =>
          isPortal(server) && roots.includes(rootOf(server)) && (isExpired || token === failedToken)
        // Users who let their session expire are signed out visibly, because what they save from now on is anonymous.
        if (this.#credentials.some(hasExpired)) this.destroyCredentials()
        for (const root of roots) this.#declined.add(root)
      }
      return null
    }
  }

  /** The roots of the server and of the portal whose users it accepts. */
  #rootsOf(url: string): string[] {
    const portalUrl = this.findServerInfo(url)?.owningSystemUrl
    return portalUrl ? [rootOf(url), rootOf(portalUrl)] : [rootOf(url)]
  }

  async #identify(url: string): Promise<void> {
    const isAnonymous = !this.#credentials.some(({ server }) => isPortal(server))
    if (isAnonymous || this.findCredential(url)) return
    const { owningSystemUrl } = this.findServerInfo(url) ?? (await this.#readServerInfo(url))
    const isSignedIn = () => !!owningSystemUrl && !!this.findCredential(sharingUrlOf(owningSystemUrl))
    if (!isSignedIn()) return
    const credential = await this.getCredential(url, { isSilent: true })
    // The user may have signed out in the meantime.
    if (!isSignedIn()) credential.destroy()
  }

  async #obtain(url: string, options: CredentialOptions): Promise<Credential> {
    if (isPortal(url) || this.findOAuthInfo(url)) return this.#signInToPortal(url, options)
    const info = this.findServerInfo(url) ?? (await this.#readServerInfo(url))
    if (info.owningSystemUrl && rootOf(info.owningSystemUrl) !== rootOf(url))
      return this.#getTokenFromPortal(url, info, options)
    if (options.isSilent || !info.tokenServiceUrl) throw new SignInCanceled()
    this.#checkProtocol(url, info)
    return this.#promptForPassword(url, info)
  }

  async #signInToPortal(url: string, { isSilent, failedToken }: CredentialOptions): Promise<Credential> {
    const root = rootUrl(url)
    const server = `${root}/sharing`
    const tokenServiceUrl = `${root}/sharing/rest/generateToken`
    const oAuth = this.findOAuthInfo(url)
    const recognized =
      (await this.#tryWebTierSignIn(server, tokenServiceUrl)) ??
      (oAuth && (await this.#trySilentSignIn(server, oAuth)))
    if (recognized && recognized.token !== failedToken) return recognized
    if (isSilent) throw new SignInCanceled()
    const signIn = async () => {
      if (!oAuth) return this.#promptForPassword(server, { server, tokenServiceUrl })
      const open = () => openSignIn(oAuth)
      const openOrReject = () =>
        open() ?? Promise.reject(new Error('The browser blocked the sign-in window.'))
      const grant = await (open() ?? this.#prompt({ host: hostOf(server), open: openOrReject }))
      return this.registerToken({ server, ...grant })
    }
    // The user may sign in elsewhere on the page in the meantime.
    return new Promise<Credential>((resolve, reject) => {
      const listener = this.on('credential-create', ({ credential }) => {
        if (rootOf(credential.server) === rootOf(server)) resolve(credential)
      })
      signIn()
        .then(resolve, reject)
        .finally(() => listener.remove())
    })
  }

  /** Asks the portal only once who the user is. After that, this page knows. */
  async #trySilentSignIn(server: string, oAuth: OAuthInfo): Promise<Credential | undefined> {
    const root = rootOf(server)
    const attempt = this.#silentGrants.get(root) ?? signInSilently(oAuth).catch(() => undefined)
    this.#silentGrants.set(root, attempt)
    const grant = await attempt
    const isCurrent = this.#silentGrants.get(root) === attempt
    if (isCurrent) this.#silentGrants.set(root, grant === undefined ? noResponse : noGrant)
    const existing = this.findCredential(server)
    return grant && isCurrent && !existing ? this.registerToken({ server, ...grant }) : existing
  }

  /** A portal's web server may recognize the user by the browser's own credentials. */
  async #tryWebTierSignIn(server: string, url: string): Promise<Credential | null> {
    const isTrusted = config.defaults.io.corsEnabledServers.some(
      (entry) => typeof entry === 'object' && entry.withCredentials && isSameHost(entry.host, server),
    )
    if (!isTrusted) return null
    const requestJson = <T>(endpoint: string, content: object) =>
      send<T>(prepare({ url: endpoint, content: { f: 'json', ...content }, withCredentials: true }))
    try {
      const { token, expires } = await requestJson<{ token?: string; expires?: number }>(url, {})
      if (!token) return null
      const user = await requestJson<{ username?: string }>(`${server}/rest/community/self`, { token }).catch(
        () => null,
      )
      return this.registerToken({ server, token, expires, userId: user?.username })
    } catch {
      return null
    }
  }

  /**
   * Servers of a portal accept the portal's users. The portal issues the tokens for them, because it knows which
   * servers are its own, whatever a server claims.
   */
  async #getTokenFromPortal(
    url: string,
    info: ServerInfo,
    { isSilent }: CredentialOptions,
  ): Promise<Credential> {
    const sharingUrl = sharingUrlOf(info.owningSystemUrl!)
    const server = rootUrl(url)
    const exchange = async (portalCredential: Credential) => {
      const { token, expires } = await send<{ token?: string; expires?: number }>(
        prepare({
          // Use the URL where the user signed in, not the one that the server specifies.
          url: `${rootUrl(portalCredential.server)}/sharing/rest/generateToken`,
          method: 'POST',
          content: {
            f: 'json',
            request: 'getToken',
            serverUrl: server,
            token: portalCredential.token,
            referer: location.origin,
          },
        }),
      )
      if (!token) throw new SignInCanceled('The portal did not return a token for this server.')
      return this.registerToken({
        server,
        token,
        expires,
        userId: portalCredential.userId,
        ssl: portalCredential.ssl,
      })
    }
    const portalCredential = await this.getCredential(sharingUrl, { isSilent })
    try {
      return await exchange(portalCredential)
    } catch (error) {
      const { code } = error as ServiceError
      if (code !== 498 && code !== 499) throw error
      // Mark the portal's session as expired, so that `_replaceCredential` signs out users who don't sign in again.
      portalCredential.expires = Date.now()
      return exchange(await this.getCredential(sharingUrl, { isSilent, failedToken: portalCredential.token }))
    }
  }

  async #readServerInfo(url: string): Promise<ServerInfo> {
    const server = rootUrl(url)
    const response = await send<{
      owningSystemUrl?: string
      authInfo?: { tokenServicesUrl?: string; shortLivedTokenValidity?: number }
    }>(prepare({ url: `${server}/rest/info`, content: { f: 'json' } }))
    const { tokenServicesUrl: tokenUrl = '', shortLivedTokenValidity } = response.authInfo ?? {}
    // If the server uses a portal's tokens, the portal has to confirm that the server is its own.
    const portalUrl = isPortal(tokenUrl) ? rootUrl(tokenUrl) : undefined
    const info = {
      server,
      owningSystemUrl: response.owningSystemUrl || portalUrl,
      tokenServiceUrl: isOwnTokenService(tokenUrl, server) ? tokenUrl : undefined,
      shortLivedTokenValidity,
    }
    if (tokenUrl && !info.tokenServiceUrl && !info.owningSystemUrl)
      console.warn(`${hostOf(server)} can't use the sign-in of ${hostOf(tokenUrl)}.`)
    this.registerServers([info])
    return info
  }

  async #promptForPassword(server: string, info: ServerInfo): Promise<Credential> {
    const url = info.tokenServiceUrl!
    const check = async (username: string, password: string): Promise<Grant> => {
      const expiration = info.shortLivedTokenValidity ?? 60
      const content = {
        f: 'json',
        username,
        password,
        client: 'referer',
        referer: location.origin,
        expiration,
      }
      const { token, expires, ssl } = await send<{ token: string; expires?: number; ssl?: boolean }>(
        prepare({ url, method: 'POST', content }),
      )
      return { token, expires, ssl: !!ssl, userId: username }
    }
    const grant = await this.#prompt({ host: hostOf(url), check })
    return this.registerToken({ server: isPortal(server) ? server : rootUrl(server), ...grant })
  }

  async #prompt(request: SignInRequest): Promise<Grant> {
    const prompt = this.signInPrompt ?? (await import('./identity/signInDialog')).default
    return prompt(request)
  }

  #checkProtocol(resourceUrl: string, serverInfo: ServerInfo): void {
    const isWeaker =
      parseUrl(resourceUrl)?.protocol === 'http:' &&
      parseUrl(serverInfo.tokenServiceUrl ?? '')?.protocol === 'https:'
    if (isWeaker && !this.#isProtocolAccepted({ resourceUrl, serverInfo }))
      throw new Error(`The connection to ${hostOf(resourceUrl)} isn't secure enough for a sign-in.`)
  }

  #remove(credential: Credential): void {
    const index = this.#credentials.indexOf(credential)
    if (index >= 0) this.#credentials.splice(index, 1)
  }

  /** Fires an event on the shared manager, so that each page receives it exactly once. */
  #announce<K extends keyof IdentityEvents>(type: K, ...event: ArgumentsOf<IdentityEvents[K]>): void {
    ;(this.#sharedManager ?? this).emit(type, ...event)
  }
}

const noGrant = Promise.resolve(null)
const noResponse = Promise.resolve(undefined)

function hostOf(url: string): string {
  return parseUrl(url)?.host ?? ''
}

/**
 * Whether a server may use this token service. It must be the server's own. Otherwise, a server could specify another
 * server's token service, and receive tokens that are valid there.
 */
function isOwnTokenService(tokenService: string, server: string): boolean {
  if (isPortal(tokenService)) return rootOf(tokenService) === rootOf(server)
  return parseUrl(tokenService)?.hostname === parseUrl(server)?.hostname
}

function sharingUrlOf(portalUrl: string): string {
  return `${portalUrl.replace(/\/+$/, '')}/sharing`
}

const identityManager = new IdentityManager()
export default identityManager
