import Evented, { type ArgumentsOf } from 'toolkit/Evented'
import settleWithin from 'toolkit/settleWithin'
import withTimeout from 'toolkit/withTimeout'
import config from './config'
import Credential, { type TokenRecord } from './identity/Credential'
import {
  acceptAnswer,
  endSession,
  type Grant,
  type OAuthInfo,
  openSignIn,
  showSignIn,
  signInQuietly,
} from './identity/oauth'
import { SignInCancelled } from './identity/SignInCancelled'
import { belongsTo, isPortal, rootOf, rootUrl } from './identity/servers'
import type { SignInPrompt, SignInQuestion } from './identity/signInDialog'
import type ServiceError from './io/ServiceError'
import { prepare, send } from './io/send'
import { absolute, isSameHost } from './urlUtils'

export type { Credential, OAuthInfo, TokenRecord }
export { SignInCancelled }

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
  /** Fired before signing out. Promises added to `until` get a short time to finish in the user's name. */
  'signing-out': { until: Promise<unknown>[] }
  'credentials-destroy': object
}

/** Milliseconds that an edit waits at most for the server to learn who the user is. */
const patience = 10_000
/** Milliseconds that signing out waits at most for unsaved work. */
const longestEnd = 3000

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
  handOver: ((server?: string) => void) | null = null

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
  #recognised = new Map<string, Promise<Grant | null>>()
  /** Servers where the user declined to sign in. Failed requests don't ask again there, but `getCredential` does. */
  #declined = new Set<string>()
  #isProtocolAccepted: ProtocolErrorHandler = () => false
  /** The manager of the page around this one, if both share their credentials. */
  #shared: IdentityManager | null = null
  /** Servers that want to know who the user is, by their roots. `running` is the current attempt to tell them. */
  #introductions = new Map<string, { url: string; running: Promise<void> | null }>()

  constructor() {
    super()
    this.on('credential-create', ({ credential }) => {
      if (isPortal(credential.server))
        for (const { url } of this.#introductions.values()) void this.introduceUser(url)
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
  adopt(other: IdentityManager): void {
    if (other === this || other === this.#shared) return
    this.#shared = other
    this.#credentials = other.credentials
    other.on('credential-create', (event) => this.emit('credential-create', event))
    other.on('signing-out', (event) => this.emit('signing-out', event))
    other.on('credentials-destroy', (event) => this.emit('credentials-destroy', event))
  }

  findCredential(url: string, userId?: string): Credential | undefined {
    const fits = (credential: Credential) =>
      (!userId || credential.userId === userId) &&
      [credential.server, ...credential.resources].some((server) => belongsTo(url, server))
    // Prefer the last one that fits, because it is the user's latest choice.
    return this.#credentials.findLast(fits)
  }

  registerToken(record: TokenRecord): Credential {
    const known = this.#credentials.find(
      (entry) => rootOf(entry.server) === rootOf(record.server) && entry.userId === record.userId,
    )
    if (known) {
      const { token, expires, ssl = known.ssl, resources = [] } = record
      Object.assign(known, { token, expires, ssl })
      known.resources = [...new Set([...known.resources, ...resources])]
      return known
    }
    const [root, user] = [rootOf(record.server), record.userId?.toLowerCase()]
    const owner = this.#owners.get(root)
    if (this.handOver && owner && user && owner !== user) {
      this.destroyCredentials()
      this.handOver(record.server)
      throw new SignInCancelled()
    }
    if (user) this.#owners.set(root, user)
    const credential = new Credential(record, (gone) => this.#remove(gone))
    this.#credentials.push(credential)
    this.#declined.clear()
    this.#announce('credential-create', { credential })
    return credential
  }

  /** The credential for a URL. The user is only asked to sign in if there is no other way. */
  async getCredential(url: string, options: CredentialOptions = {}): Promise<Credential> {
    const known = this.findCredential(url)
    if (known && known.token !== options.failedToken && !known.isExpired) return known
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
  introduceUser(url: string): Promise<void> {
    const root = rootOf(url)
    const introduction = this.#introductions.get(root) ?? { url, running: null }
    this.#introductions.set(root, introduction)
    introduction.running ??= withTimeout(patience, this.#introduce(url))
      .catch((error) => console.warn(`${hostOf(url)} doesn't know who is signed in.`, error))
      .finally(() => (introduction.running = null))
    return introduction.running
  }

  /** Ignores a portal's earlier session, because its user has left the page. The next user can still sign in. */
  forgetUser(url: string): void {
    this.#recognised.set(rootOf(url), nobody)
  }

  /** Whether the user is being asked to sign in. */
  get isAsking(): boolean {
    return [...this.#pending.keys()].some((key) => key.startsWith('asking'))
  }

  /** Allows asking users again who declined to sign in, because they retry something that requires it. */
  askAgain(): void {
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
      const index = this.#oAuthInfos.findIndex((known) => rootOf(known.portalUrl) === rootOf(info.portalUrl))
      if (index < 0) this.#oAuthInfos.push(info)
      else this.#oAuthInfos[index] = info
    }
  }

  findOAuthInfo(url: string): OAuthInfo | undefined {
    const own = this.#oAuthInfos.find((info) => belongsTo(url, info.portalUrl))
    return own ?? this.#shared?.findOAuthInfo(url)
  }

  /** Takes the URL fragment from the sign-in's callback page. Responses that this page didn't request are ignored. */
  setOAuthResponseHash(hash: string): void {
    if (!acceptAnswer(hash)) console.warn('This page received a sign-in response that it did not request.')
  }

  /**
   * Called when a token that was fetched over HTTPS would be sent over HTTP. The handler returns true to allow that.
   */
  setProtocolErrorHandler(handler: ProtocolErrorHandler): void {
    this.#isProtocolAccepted = handler
  }

  /**
   * Signs out here and at the portals. Rejects if a portal can't be reached. If `handOver` is set, it does this
   * instead, and opens a new page.
   */
  async signOut(): Promise<void> {
    for (const credential of this.#credentials) {
      const info = this.findOAuthInfo(credential.server)
      if (info) this.#sessions.set(info, credential)
    }
    if (this.handOver) {
      this.handOver()
      return
    }
    await this.leave()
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
  async leave(): Promise<void> {
    const until: Promise<unknown>[] = []
    this.#announce('signing-out', { until })
    if (until.length) await settleWithin(longestEnd, until)
    this.destroyCredentials()
  }

  destroyCredentials(): void {
    this.#declined.clear()
    for (const root of this.#recognised.keys()) this.#recognised.set(root, nobody)
    this.#credentials.splice(0)
    this.#announce('credentials-destroy', {})
  }

  /** After a server has rejected a request: returns a different credential than the one used, or null. */
  async _replaceCredential(
    url: string,
    options: { failedToken?: string; isSilent?: boolean; signal: AbortSignal },
  ): Promise<Credential | null> {
    const { failedToken, signal } = options
    const isSilent = options.isSilent || this.#asked(url).some((root) => this.#declined.has(root))
    const stopped = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    })
    try {
      return await Promise.race([this.getCredential(url, { isSilent, failedToken }), stopped])
    } catch (error) {
      if (signal.aborted) throw signal.reason
      if (!isSilent && error instanceof SignInCancelled) {
        const roots = this.#asked(url)
        const hasRunOut = ({ server, token, isExpired }: Credential) =>
          isPortal(server) && roots.includes(rootOf(server)) && (isExpired || token === failedToken)
        // Users who let their session expire are signed out visibly, because what they save from now on is anonymous.
        if (this.#credentials.some(hasRunOut)) this.destroyCredentials()
        for (const root of roots) this.#declined.add(root)
      }
      return null
    }
  }

  /** The roots of the server and of the portal whose users it accepts. */
  #asked(url: string): string[] {
    const owner = this.findServerInfo(url)?.owningSystemUrl
    return owner ? [rootOf(url), rootOf(owner)] : [rootOf(url)]
  }

  async #introduce(url: string): Promise<void> {
    const isStranger = !this.#credentials.some(({ server }) => isPortal(server))
    if (isStranger || this.findCredential(url)) return
    const { owningSystemUrl } = this.findServerInfo(url) ?? (await this.#readServerInfo(url))
    const isKnown = () => !!owningSystemUrl && !!this.findCredential(sharingOf(owningSystemUrl))
    if (!isKnown()) return
    const credential = await this.getCredential(url, { isSilent: true })
    // The user may have signed out in the meantime.
    if (!isKnown()) credential.destroy()
  }

  async #obtain(url: string, options: CredentialOptions): Promise<Credential> {
    if (isPortal(url) || this.findOAuthInfo(url)) return this.#signInToPortal(url, options)
    const info = this.findServerInfo(url) ?? (await this.#readServerInfo(url))
    if (info.owningSystemUrl && rootOf(info.owningSystemUrl) !== rootOf(url))
      return this.#useOwner(url, info, options)
    if (options.isSilent || !info.tokenServiceUrl) throw new SignInCancelled()
    this.#checkProtocol(url, info)
    return this.#askForName(url, info)
  }

  async #signInToPortal(url: string, { isSilent, failedToken }: CredentialOptions): Promise<Credential> {
    const root = rootUrl(url)
    const server = `${root}/sharing`
    const tokenServiceUrl = `${root}/sharing/rest/generateToken`
    const oAuth = this.findOAuthInfo(url)
    const recognised =
      (await this.#askWebTier(server, tokenServiceUrl)) ?? (oAuth && (await this.#recognise(server, oAuth)))
    if (recognised && recognised.token !== failedToken) return recognised
    if (isSilent) throw new SignInCancelled()
    const ask = async () => {
      if (!oAuth) return this.#askForName(server, { server, tokenServiceUrl })
      const open = () => openSignIn(oAuth)
      const openAgain = () => open() ?? Promise.reject(new Error('The browser blocked the sign-in window.'))
      const grant = await (open() ?? this.#prompt({ host: hostOf(server), open: openAgain }))
      return this.registerToken({ server, ...grant })
    }
    // The user may sign in elsewhere on the page in the meantime.
    return new Promise<Credential>((resolve, reject) => {
      const hearing = this.on('credential-create', ({ credential }) => {
        if (rootOf(credential.server) === rootOf(server)) resolve(credential)
      })
      ask()
        .then(resolve, reject)
        .finally(() => hearing.remove())
    })
  }

  /** Asks the portal only once who the user is. After that, this page knows. */
  async #recognise(server: string, oAuth: OAuthInfo): Promise<Credential | undefined> {
    const root = rootOf(server)
    const asked = this.#recognised.get(root) ?? signInQuietly(oAuth).catch(() => null)
    this.#recognised.set(root, asked)
    const grant = await asked
    const isMeant = this.#recognised.get(root) === asked
    this.#recognised.set(root, nobody)
    const known = this.findCredential(server)
    return grant && isMeant && !known ? this.registerToken({ server, ...grant }) : known
  }

  /** A portal's web server may recognize the user by the browser's own credentials. */
  async #askWebTier(server: string, url: string): Promise<Credential | null> {
    const isTrusted = config.defaults.io.corsEnabledServers.some(
      (entry) => typeof entry === 'object' && entry.withCredentials && isSameHost(entry.host, server),
    )
    if (!isTrusted) return null
    const ask = <T>(address: string, content: object) =>
      send<T>(prepare({ url: address, content: { f: 'json', ...content }, withCredentials: true }))
    try {
      const { token, expires } = await ask<{ token?: string; expires?: number }>(url, {})
      if (!token) return null
      const user = await ask<{ username?: string }>(`${server}/rest/community/self`, { token }).catch(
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
  async #useOwner(url: string, info: ServerInfo, { isSilent }: CredentialOptions): Promise<Credential> {
    const sharing = sharingOf(info.owningSystemUrl!)
    const server = rootUrl(url)
    const exchange = async (owner: Credential) => {
      const { token, expires } = await send<{ token?: string; expires?: number }>(
        prepare({
          // Use the URL where the user signed in, not the one that the server specifies.
          url: `${rootUrl(owner.server)}/sharing/rest/generateToken`,
          method: 'POST',
          content: {
            f: 'json',
            request: 'getToken',
            serverUrl: server,
            token: owner.token,
            referer: location.origin,
          },
        }),
      )
      if (!token) throw new SignInCancelled('The portal did not return a token for this server.')
      return this.registerToken({ server, token, expires, userId: owner.userId, ssl: owner.ssl })
    }
    const owner = await this.getCredential(sharing, { isSilent })
    try {
      return await exchange(owner)
    } catch (error) {
      const { code } = error as ServiceError
      if (code !== 498 && code !== 499) throw error
      // Mark the portal's session as expired, so that `_replaceCredential` signs out users who don't sign in again.
      owner.expires = Date.now()
      return exchange(await this.getCredential(sharing, { isSilent, failedToken: owner.token }))
    }
  }

  async #readServerInfo(url: string): Promise<ServerInfo> {
    const server = rootUrl(url)
    const answer = await send<{
      owningSystemUrl?: string
      authInfo?: { tokenServicesUrl?: string; shortLivedTokenValidity?: number }
    }>(prepare({ url: `${server}/rest/info`, content: { f: 'json' } }))
    const { tokenServicesUrl: tokens = '', shortLivedTokenValidity } = answer.authInfo ?? {}
    // If the server uses a portal's tokens, the portal has to confirm that the server is its own.
    const portal = isPortal(tokens) ? rootUrl(tokens) : undefined
    const info = {
      server,
      owningSystemUrl: answer.owningSystemUrl || portal,
      tokenServiceUrl: maySignIn(tokens, server) ? tokens : undefined,
      shortLivedTokenValidity,
    }
    if (tokens && !info.tokenServiceUrl && !info.owningSystemUrl)
      console.warn(`${hostOf(server)} can't use the sign-in of ${hostOf(tokens)}.`)
    this.registerServers([info])
    return info
  }

  async #askForName(server: string, info: ServerInfo): Promise<Credential> {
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

  async #prompt(question: SignInQuestion): Promise<Grant> {
    const prompt = this.signInPrompt ?? (await import('./identity/signInDialog')).default
    return prompt(question)
  }

  #checkProtocol(resourceUrl: string, serverInfo: ServerInfo): void {
    const isWeaker =
      absolute(resourceUrl)?.protocol === 'http:' &&
      absolute(serverInfo.tokenServiceUrl ?? '')?.protocol === 'https:'
    if (isWeaker && !this.#isProtocolAccepted({ resourceUrl, serverInfo }))
      throw new Error(`The connection to ${hostOf(resourceUrl)} isn't secure enough for a sign-in.`)
  }

  #remove(credential: Credential): void {
    const index = this.#credentials.indexOf(credential)
    if (index >= 0) this.#credentials.splice(index, 1)
  }

  /** Fires an event on the shared manager, so that each page receives it exactly once. */
  #announce<K extends keyof IdentityEvents>(type: K, ...event: ArgumentsOf<IdentityEvents[K]>): void {
    ;(this.#shared ?? this).emit(type, ...event)
  }
}

const nobody = Promise.resolve(null)

function hostOf(url: string): string {
  return absolute(url)?.host ?? ''
}

/**
 * Whether a server may use this token service. It has to be its own, because a server that names another one's service
 * would receive tokens for that.
 */
function maySignIn(tokenService: string, server: string): boolean {
  if (isPortal(tokenService)) return rootOf(tokenService) === rootOf(server)
  return absolute(tokenService)?.hostname === absolute(server)?.hostname
}

function sharingOf(portalUrl: string): string {
  return `${portalUrl.replace(/\/+$/, '')}/sharing`
}

const identityManager = new IdentityManager()
export default identityManager
