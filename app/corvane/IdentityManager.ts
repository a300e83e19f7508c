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

/** How one gets a token for a server. */
export interface ServerInfo {
  server: string
  tokenServiceUrl?: string
  /** The portal whose users the server's are. */
  owningSystemUrl?: string
  /** Minutes that a token lives. */
  shortLivedTokenValidity?: number
}

export interface CredentialOptions {
  /** Nobody is asked; fails when it doesn't go without. */
  isSilent?: boolean
  /** A token that a server turned down, so that only another one will do. */
  failedToken?: string
}

interface IdentityEvents {
  'credential-create': { credential: Credential }
  /** What whoever is signed in has begun may still end under their name, if it doesn't take long. */
  'signing-out': { until: Promise<unknown>[] }
  'credentials-destroy': object
}

/** Milliseconds: nobody's edit waits longer to be signed. */
const patience = 10_000
/** Milliseconds: nobody who signs out waits longer for what isn't saved yet. */
const longestEnd = 3000

type ProtocolErrorHandler = (mismatch: { resourceUrl: string; serverInfo: ServerInfo }) => boolean

/**
 * Who the user is, for each server. Tokens are kept in memory only and travel to no server but the one that they
 * were issued for.
 */
export class IdentityManager extends Evented<IdentityEvents> {
  readonly declaredClass = 'corvane.IdentityManager'
  /** Puts another dialog in the place of the plain one. */
  signInPrompt: SignInPrompt | null = null
  /**
   * Gives the page to somebody else: its user has signed out, or another one has signed in at `server`. Without it
   * whoever comes next goes on with it.
   */
  handOver: ((server?: string) => void) | null = null

  #credentials: Credential[] = []
  /** Whom this page belongs to, by the roots of the servers; signing out doesn't change that. */
  #owners = new Map<string, string>()
  #oAuthInfos: OAuthInfo[] = []
  #serverInfos: ServerInfo[] = []
  /** What is being obtained now, so that requests that fail together ask once. */
  #pending = new Map<string, Promise<Credential>>()
  /** What is to end at the portals. */
  #sessions = new Map<OAuthInfo, Credential>()
  /** Whom each portal knows from before; nobody any more once that was taken or the user signed out. */
  #recognised = new Map<string, Promise<Grant | null>>()
  /** Servers at which the user declined to sign in; only an explicit wish asks again. */
  #declined = new Set<string>()
  #isProtocolAccepted: ProtocolErrorHandler = () => false
  /** The manager of the page around this one, when both share their credentials. */
  #shared: IdentityManager | null = null
  /** Servers that want to know who somebody is, by their roots, with what is being done for that now. */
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
    // The list itself may be shared with another page.
    this.#credentials.splice(0, this.#credentials.length, ...list)
  }

  /** From now on this page and the one of `other` are signed in and out together. */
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
    // The one that came last is what the user chose last.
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

  /** The credential for an address; the user is asked to sign in when there is no other way. */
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

  /** Finds out, without asking anybody, whether the user is signed in; fails when not. */
  checkSignInStatus(url: string): Promise<Credential> {
    return this.getCredential(url, { isSilent: true })
  }

  /**
   * Has a server know who is signed in at its portal, now and later, though it may serve anybody. Nobody is asked for
   * that. It never fails: whom the server doesn't get to know is a stranger there.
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

  /** Whomever a portal knows from before: it isn't who is here now. They can still say so by signing in. */
  forgetUser(url: string): void {
    this.#recognised.set(rootOf(url), nobody)
  }

  /** Whether somebody is being asked to sign in just now. */
  get isAsking(): boolean {
    return [...this.#pending.keys()].some((key) => key.startsWith('asking'))
  }

  /** Who declined to sign in is asked again: they try once more what can't be had without. */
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

  /** The callback page's fragment. Answers that this page didn't ask for change nothing. */
  setOAuthResponseHash(hash: string): void {
    if (!acceptAnswer(hash)) console.warn('This page received a sign-in response that it did not request.')
  }

  /** Asked when a token that was fetched over https would travel over http; true lets it. */
  setProtocolErrorHandler(handler: ProtocolErrorHandler): void {
    this.#isProtocolAccepted = handler
  }

  /** Here and at the portals; fails when one of them could not be reached. Who is given the page then ends the rest. */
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

  /** Those of whoever has signed out here. */
  async endSessions(): Promise<void> {
    const end = async ([info, credential]: [OAuthInfo, Credential]) => {
      await endSession(info, credential)
      this.#sessions.delete(info)
    }
    await Promise.all([...this.#sessions].map(end))
  }

  /** Forgets here who was signed in, once what they have begun has ended. */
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

  /** For a request that a server turned down: another credential than the one it carried, or null. */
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
        // Whoever lets a session end is signed out, and sees so: what they save from now on is nobody's.
        if (this.#credentials.some(hasRunOut)) this.destroyCredentials()
        for (const root of roots) this.#declined.add(root)
      }
      return null
    }
  }

  /** The server and the portal whose users it takes. */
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
    // Somebody may have signed out meanwhile.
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
    // Meanwhile the user may sign in elsewhere on the page.
    return new Promise<Credential>((resolve, reject) => {
      const hearing = this.on('credential-create', ({ credential }) => {
        if (rootOf(credential.server) === rootOf(server)) resolve(credential)
      })
      ask()
        .then(resolve, reject)
        .finally(() => hearing.remove())
    })
  }

  /** The portal is asked once; of all that comes later this page knows itself. */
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

  /** A portal's web server may know the user by the browser's own credentials. */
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
   * A server that belongs to a portal takes the portal's users. The portal is asked for a token for that server:
   * it knows which are its own, whatever a server says of itself.
   */
  async #useOwner(url: string, info: ServerInfo, { isSilent }: CredentialOptions): Promise<Credential> {
    const sharing = sharingOf(info.owningSystemUrl!)
    const server = rootUrl(url)
    const exchange = async (owner: Credential) => {
      const { token, expires } = await send<{ token?: string; expires?: number }>(
        prepare({
          // The address at which the user signed in, not the one that the server gives.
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
      // Whoever declines to sign in again is signed out there, too.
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
    // A portal has to say itself that the server is one of its own.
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

  /** Through the shared manager, so that every page hears it, each once. */
  #announce<K extends keyof IdentityEvents>(type: K, ...event: ArgumentsOf<IdentityEvents[K]>): void {
    ;(this.#shared ?? this).emit(type, ...event)
  }
}

const nobody = Promise.resolve(null)

function hostOf(url: string): string {
  return absolute(url)?.host ?? ''
}

/** What one server gives a token for is its own: another that names it as its token service would get into it. */
function maySignIn(tokenService: string, server: string): boolean {
  if (isPortal(tokenService)) return rootOf(tokenService) === rootOf(server)
  return absolute(tokenService)?.hostname === absolute(server)?.hostname
}

function sharingOf(portalUrl: string): string {
  return `${portalUrl.replace(/\/+$/, '')}/sharing`
}

const identityManager = new IdentityManager()
export default identityManager
