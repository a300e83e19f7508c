/** A token and what it is valid for, in the format for passing it on. */
export interface TokenRecord {
  server: string
  token: string
  userId?: string
  /** Whether requests to the server have to use HTTPS. */
  ssl?: boolean
  /** Milliseconds since 1970 UTC. */
  expires?: number
  /** Other URLs that the token was issued for. */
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

  /** The URL to send the token to. If the token was issued over HTTPS, it is only sent over secure connections. */
  secure(url: string): string {
    const isSecure = this.ssl || this.server.startsWith('https:')
    const { protocol, host, href } = new URL(url, 'http://page.invalid')
    // A relative URL stays on the page's own server.
    return isSecure && /^(http|ws):$/.test(protocol) && host !== 'page.invalid'
      ? href.replace(':', 's:')
      : url
  }

  /** Removes the token, so that no later request contains it. */
  destroy(): void {
    this.#remove(this)
  }

  toJson(): TokenRecord {
    const { server, token, userId, ssl, expires, resources } = this
    return { server, token, userId, ssl, expires, resources: [...resources] }
  }
}
