import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import type Stream from './Stream'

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
    for (const listener of listeners) for (const message of messages) listener.send(message)
  }
}
