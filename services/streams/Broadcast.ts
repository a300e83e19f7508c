import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import type Stream from './Stream'

/** Bytes that a listener may be behind. */
const mostUnread = 1024 * 1024

/** Sends a stream's observations to all who listen, and rests while nobody does. */
export default class Broadcast {
  #server = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 })
  #timer: NodeJS.Timeout | undefined

  constructor(private stream: Stream) {}

  join(request: IncomingMessage, socket: Duplex, head: Buffer) {
    this.#server.handleUpgrade(request, socket, head, (listener) => {
      listener.on('error', () => listener.terminate())
      listener.on('close', () => this.#server.clients.size || this.#rest())
      // Whoever comes sees at once how things are.
      this.#tell([listener])
      this.#timer ??= setInterval(() => this.#tell(this.#server.clients), this.stream.interval)
    })
  }

  close() {
    this.#rest()
    for (const listener of this.#server.clients) listener.terminate()
    this.#server.close()
  }

  #rest() {
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  #tell(listeners: Iterable<WebSocket>) {
    const messages = this.stream.observe(Date.now()).map((observation) => JSON.stringify(observation))
    for (const listener of listeners) {
      // Who doesn't read any more would have all of it kept for ever.
      if (listener.bufferedAmount > mostUnread) listener.terminate()
      else for (const message of messages) listener.send(message)
    }
  }
}
