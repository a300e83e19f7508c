/** What a token is and where it holds; the form in which it is handed over. */
export interface TokenRecord {
  server: string
  token: string
  userId?: string
  /** The server is only spoken to over https. */
  ssl?: boolean
  /** Milliseconds since 1970 UTC. */
  expires?: number
  /** Further addresses that the token was issued for. */
  resources?: string[]
}

export default class Credential implements TokenRecord {
  server: string
  token: string
  userId?: string
  ssl: boolean
  expires?: number
  resources: string[]
  #remove: (credential: Credential) => void

  constructor(record: TokenRecord, remove: (credential: Credential) => void) {
    this.server = record.server
    this.token = record.token
    this.userId = record.userId
    this.ssl = !!record.ssl
    this.expires = record.expires
    this.resources = [...(record.resources ?? [])]
    this.#remove = remove
  }

  get isExpired(): boolean {
    return this.expires != null && this.expires <= Date.now()
  }

  /** The address as the token may travel there: what came over https goes over nothing less. */
  secure(url: string): string {
    const isSecure = this.ssl || this.server.startsWith('https:')
    const { protocol, host, href } = new URL(url, 'http://page.invalid')
    // A path stays with the page.
    return isSecure && /^(http|ws):$/.test(protocol) && host !== 'page.invalid'
      ? href.replace(':', 's:')
      : url
  }

  /** Forgets the token; no later request carries it. */
  destroy(): void {
    this.#remove(this)
  }

  toJson(): TokenRecord {
    const { server, token, userId, ssl, expires, resources } = this
    return { server, token, userId, ssl, expires, resources: [...resources] }
  }
}
