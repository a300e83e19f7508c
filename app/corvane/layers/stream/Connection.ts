import Evented from 'toolkit/Evented'
import type { GeometryJSON } from '../../geometry/Geometry'
import type { GraphicJSON } from '../../graphic'
import openWithToken from '../../io/openWithToken'
import { findError } from '../../io/ServiceError'
import Retry from '../Retry'

/** Which observations to receive. */
export interface FilterJSON {
  where: string | null
  geometry: GeometryJSON | null
}

interface PendingRequest {
  resolve(): void
  reject(reason: unknown): void
}

type Message = GraphicJSON & { filter?: FilterJSON; error?: object }

/** Milliseconds without a message before the service is asked whether it is still there. */
const idleTimeout = 10_000

/** A connection to a stream service. If it breaks, it reconnects until `close`. */
export default class Connection extends Evented<{ open: object; lost: object; observation: GraphicJSON }> {
  urls: string[] = []
  #socket: WebSocket | null = null
  /** Identifies the connection that is waiting for its token. */
  #opening: object | null = null
  #retry = new Retry(() => this.open(), { first: 1000, max: 30_000 })
  #attempts = 0
  /** Pending requests. Responses arrive in the same order. */
  #pendingRequests: PendingRequest[] = []
  #lastMessageAt = 0
  #idleTimer = 0

  open(): void {
    if (this.#socket || this.#opening || !this.urls.length) return
    const url = this.urls[this.#attempts++ % this.urls.length]!
    const opening = {}
    this.#opening = opening
    openWithToken(`${url.replace(/\/+$/, '')}/subscribe`, (urlWithToken) => {
      if (this.#opening !== opening) return
      this.#opening = null
      this.#connect(urlWithToken)
    })
  }

  #connect(url: string): void {
    let socket: WebSocket
    try {
      socket = new WebSocket(url)
    } catch (error) {
      // Treat an invalid URL, or one that a secure page can't connect to, like a lost connection.
      console.error(error)
      this.#handleLoss()
      return
    }
    this.#socket = socket
    this.#lastMessageAt = Date.now()
    this.#idleTimer = window.setInterval(() => this.#checkIdle(), idleTimeout / 2)
    socket.addEventListener('open', () => this.#socket === socket && this.emit('open', {}))
    socket.addEventListener(
      'message',
      ({ data }) => this.#socket === socket && this.#handleMessage(String(data)),
    )
    socket.addEventListener('close', () => this.#socket === socket && this.#handleLoss())
  }

  close(): void {
    this.#retry.stop()
    this.#disconnect()
  }

  /** Sets which observations to receive from now on. Rejects if the service refuses, or the connection is lost. */
  sendFilter(filter?: FilterJSON): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#pendingRequests.push({ resolve, reject })
      this.#socket?.send(JSON.stringify({ filter }))
    })
  }

  #handleMessage(text: string): void {
    let message: Message
    try {
      message = Object(JSON.parse(text))
    } catch {
      console.warn('A stream sent a message that can’t be read.')
      return
    }
    this.#retry.stop()
    const isResponse = !!message.filter || !!message.error
    // While a request is pending, only a response shows that the service works: observations may continue regardless.
    if (isResponse || !this.#pendingRequests.length) this.#lastMessageAt = Date.now()
    if (message.attributes) this.emit('observation', message)
    else if (isResponse) {
      const request = this.#pendingRequests.shift()
      const error = findError(message)
      if (error) request?.reject(error)
      else request?.resolve()
    }
  }

  /** Detects a dead connection: browsers don't notice when a cable is unplugged. */
  #checkIdle(): void {
    const idleTime = Date.now() - this.#lastMessageAt
    if (idleTime > 2 * idleTimeout) this.#handleLoss()
    else if (idleTime > idleTimeout && !this.#pendingRequests.length) this.sendFilter().catch(() => {})
  }

  #handleLoss(): void {
    this.#disconnect()
    this.#retry.schedule()
    this.emit('lost', {})
  }

  #disconnect(): void {
    const socket = this.#socket
    this.#socket = this.#opening = null
    clearInterval(this.#idleTimer)
    socket?.close()
    for (const { reject } of this.#pendingRequests.splice(0)) reject(new Error('The connection was closed.'))
  }
}
