import IdentityManager, { type Credential } from 'corvane/IdentityManager'
import createIdempotencyKey from 'corvane/io/createIdempotencyKey'
import request from 'corvane/request'
import portalUrlUtils from './portalUrlUtils'

export interface PortalQuery {
  q: string
  start?: number
  num?: number
  f?: 'json'
  sortField?: string
  sortOrder?: 'asc' | 'desc'
}

export interface PortalSelf {
  id?: string
  name?: string
  access?: string
  allSSL?: boolean
  units?: string
  culture?: string
  isPortal?: boolean
  supportsOAuth?: boolean
  urlKey?: string
  customBaseUrl?: string
  portalHostname?: string
  defaultBasemap?: { id?: string; title?: string }
  basemapGalleryGroupQuery?: string
  helperServices?: Record<string, { url?: string } & Record<string, unknown>>
  user?: UserRecord
  [member: string]: unknown
}

export interface UserRecord {
  username: string
  fullName?: string
  orgId?: string
  units?: string
  privileges?: string[]
  role?: string
  roleId?: string
  groups?: { id: string; title: string }[]
}

export interface PortalItem {
  id: string
  type: string
  title: string
  thumbnail?: string
  thumbnailUrl: string
  /** The item's data, such as a web map's JSON. */
  getItemData<T = Record<string, unknown>>(): Promise<T>
  [member: string]: unknown
}

export interface SearchResult<T> {
  results: T[]
  total: number
  start: number
  num: number
  nextStart: number
}

/** A portal as the application sees it: items, groups, and the user who is signed in there. */
export default class Portal {
  portalUrl: string
  credential: Credential | null = null
  helperServices?: PortalSelf['helperServices']
  #self?: Promise<PortalSelf>
  /** The token that `#self` was requested with. */
  #selfToken?: string
  #user?: PortalUser

  constructor(portalUrl: string) {
    this.portalUrl = portalUrlUtils.getStandardPortalUrl(portalUrl)
    this.updateCredential()
  }

  /** The user who is signed in, once the portal has responded. */
  get user(): PortalUser | undefined {
    return this.haveSignIn() ? this.#user : undefined
  }

  updateCredential(): void {
    this.credential = IdentityManager.findCredential(portalUrlUtils.getSharingUrl(this.portalUrl)) ?? null
  }

  /** The portal's description of itself; read once for each user. */
  loadSelfInfo(): Promise<PortalSelf> {
    this.updateCredential()
    const token = this.credential?.token
    if (token !== this.#selfToken) this.#self = undefined
    this.#selfToken = token
    this.#self ??= this.#readSelf()
    return this.#self
  }

  #readSelf(): Promise<PortalSelf> {
    const token = this.#selfToken
    const pending = this.send<PortalSelf>('portals/self', {}, false, 30_000).then((self) => {
      // A late response may be for a user who has signed out.
      if (token !== this.#selfToken) return self
      this.helperServices = self.helperServices
      this.#user = self.user && new PortalUser(this, self.user)
      return self
    })
    const clearRequest = () => {
      if (this.#self === pending) this.#self = undefined
    }
    // If there is no response for this long, the next call sends a new request.
    const timer = setTimeout(clearRequest, 10_000)
    pending.catch(clearRequest).finally(() => clearTimeout(timer))
    return pending
  }

  haveSignIn(): boolean {
    this.updateCredential()
    return !!this.credential
  }

  async signIn(): Promise<Credential> {
    this.credential = await IdentityManager.getCredential(portalUrlUtils.getSharingUrl(this.portalUrl))
    return this.credential
  }

  async getUser(): Promise<PortalUser> {
    if (!this.haveSignIn()) throw new Error('Nobody is signed in to the portal.')
    this.#user = new PortalUser(this, await this.get<UserRecord>('community/self'))
    return this.#user
  }

  async queryItems(query: PortalQuery): Promise<SearchResult<PortalItem>> {
    const response = await this.get<SearchResult<ItemRecord>>('search', { ...query })
    return { ...response, results: response.results.map((item) => this.complete(item)) }
  }

  async queryGroups(query: PortalQuery): Promise<SearchResult<PortalGroup>> {
    const response = await this.get<SearchResult<GroupRecord>>('community/groups', { ...query })
    return { ...response, results: response.results.map((group) => new PortalGroup(this, group)) }
  }

  async getItemById(itemId: string): Promise<PortalItem> {
    return this.complete(await this.get<ItemRecord>(`content/items/${encodeURIComponent(itemId)}`))
  }

  getItemData<T = Record<string, unknown>>(itemId: string): Promise<T> {
    return this.get<T>(`content/items/${encodeURIComponent(itemId)}/data`)
  }

  private complete(item: ItemRecord): PortalItem {
    const thumbnailUrl = item.thumbnail
      ? `${portalUrlUtils.getItemUrl(this.portalUrl, item.id)}/info/${item.thumbnail}`
      : ''
    return { ...item, thumbnailUrl, getItemData: () => this.getItemData(item.id) }
  }

  get<T>(path: string, content: object = {}): Promise<T> {
    return this.send<T>(path, content)
  }

  send<T>(path: string, content: object, usePost = false, timeout?: number): Promise<T> {
    return request<T>({
      url: `${portalUrlUtils.getSharingUrl(this.portalUrl)}/${path}`,
      content: { ...content, f: 'json' },
      usePost,
      timeout,
    })
  }
}

interface ItemRecord {
  id: string
  type: string
  title: string
  thumbnail?: string
}

interface GroupRecord {
  id: string
  title: string
}

export class PortalGroup {
  id: string
  title: string
  portalUrl: string
  credential: Credential | null

  constructor(
    readonly portal: Portal,
    record: GroupRecord,
  ) {
    this.id = record.id
    this.title = record.title
    this.portalUrl = portal.portalUrl
    this.credential = portal.credential
  }

  queryItems(query: PortalQuery): Promise<SearchResult<PortalItem>> {
    return this.portal.queryItems({ ...query, q: `(${query.q}) AND group:${this.id}` })
  }
}

export class PortalUser implements UserRecord {
  username!: string
  fullName?: string
  orgId?: string
  units?: string
  privileges?: string[]
  role?: string
  roleId?: string
  #portal: Portal
  #groups: GroupRecord[]

  constructor(portal: Portal, record: UserRecord) {
    const { groups = [], ...rest } = record
    Object.assign(this, rest)
    this.#portal = portal
    this.#groups = groups
  }

  getGroups(): PortalGroup[] {
    return this.#groups.map((group) => new PortalGroup(this.#portal, group))
  }

  addItem(item: object, folder = ''): Promise<{ success: boolean; id: string }> {
    const folderPath = folder ? `/${encodeURIComponent(folder)}` : ''
    return this.#portal.send(
      `content/users/${encodeURIComponent(this.username)}${folderPath}/addItem`,
      { idempotencyKey: createIdempotencyKey(), ...item },
      true,
    )
  }

  updateItem(itemId: string, item: object): Promise<{ success: boolean; id: string }> {
    const user = encodeURIComponent(this.username)
    return this.#portal.send(`content/users/${user}/items/${encodeURIComponent(itemId)}/update`, item, true)
  }

  shareItem(
    sharing: { everyone?: boolean; org?: boolean; groups?: string },
    itemId: string,
  ): Promise<unknown> {
    const user = encodeURIComponent(this.username)
    return this.#portal.send(`content/users/${user}/items/${encodeURIComponent(itemId)}/share`, sharing, true)
  }
}
