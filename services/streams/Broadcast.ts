import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import type Database from '../database/Database'
import Listener from './Listener'
import type Stream from './Stream'

/** Milliseconds after which each thing tells again where it is, and the groups that take turns in that time. */
const [interval, groups] = [1000, 10]

/** Sends a stream's observations to all who listen, and rests while nobody does. */
export default class Broadcast {
  #server = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 })
  #listeners = new Set<Listener>()
  #timer: NodeJS.Timeout | undefined
  #turn = 0

  constructor(
    private stream: Stream,
    private database: Database,
  ) {}

  join(request: IncomingMessage, socket: Duplex, head: Buffer) {
    this.#server.handleUpgrade(request, socket, head, (connection) => {
      const listener = new Listener(connection, this.stream, this.database)
      this.#listeners.add(listener)
      connection.on('close', () => this.#listeners.delete(listener) && !this.#listeners.size && this.#rest())
      this.#timer ??= setInterval(() => this.#tell(), interval / groups)
    })
  }

  close() {
    this.#rest()
    for (const connection of this.#server.clients) connection.terminate()
    this.#server.close()
  }

  #rest() {
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  #tell() {
    this.#turn = (this.#turn + 1) % groups
    const news = this.stream.observe(Date.now()).filter((_, index) => index % groups === this.#turn)
    for (const listener of this.#listeners) listener.tell(news)
  }
}
