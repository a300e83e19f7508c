import Evented from 'toolkit/Evented'
import type { GeometryJSON } from '../../geometry/Geometry'
import type { GraphicJSON } from '../../graphic'
import openWithToken from '../../io/openWithToken'
import { errorIn } from '../../io/ServiceError'
import Retry from '../Retry'

/** Which observations to receive. */
export interface FilterJSON {
  where: string | null
  geometry: GeometryJSON | null
}

interface Question {
  answer(): void
  refuse(reason: unknown): void
}

type Message = GraphicJSON & { filter?: FilterJSON; error?: object }

/** Milliseconds without a message before the service is asked whether it is still there. */
const patience = 10_000

/** A connection to a stream service. If it breaks, it reconnects until `close`. */
export default class Connection extends Evented<{ open: object; lost: object; observation: GraphicJSON }> {
  addresses: string[] = []
  #socket: WebSocket | null = null
  /** Identifies the connection that is waiting for its token. */
  #opening: object | null = null
  #retry = new Retry(() => this.open(), { first: 1000, longest: 30_000 })
  #attempts = 0
  /** Pending requests. Responses arrive in the same order. */
  #questions: Question[] = []
  #heardAt = 0
  #watch = 0

  open(): void {
    if (this.#socket || this.#opening || !this.addresses.length) return
    const address = this.addresses[this.#attempts++ % this.addresses.length]!
    const opening = {}
    this.#opening = opening
    openWithToken(`${address.replace(/\/+$/, '')}/subscribe`, (own) => {
      if (this.#opening !== opening) return
      this.#opening = null
      this.#connect(own)
    })
  }

  #connect(address: string): void {
    let socket: WebSocket
    try {
      socket = new WebSocket(address)
    } catch (error) {
      // Treat an invalid URL, or one that a secure page can't connect to, like a lost connection.
      console.error(error)
      this.#lose()
      return
    }
    this.#socket = socket
    this.#heardAt = Date.now()
    this.#watch = window.setInterval(() => this.#listen(), patience / 2)
    socket.addEventListener('open', () => this.#socket === socket && this.emit('open', {}))
    socket.addEventListener('message', ({ data }) => this.#socket === socket && this.#hear(String(data)))
    socket.addEventListener('close', () => this.#socket === socket && this.#lose())
  }

  close(): void {
    this.#retry.stop()
    this.#drop()
  }

  /** Sets which observations to receive from now on. Rejects if the service refuses, or the connection is lost. */
  ask(filter?: FilterJSON): Promise<void> {
    return new Promise((answer, refuse) => {
      this.#questions.push({ answer, refuse })
      this.#socket?.send(JSON.stringify({ filter }))
    })
  }

  #hear(text: string): void {
    let message: Message
    try {
      message = Object(JSON.parse(text))
    } catch {
      console.warn('A stream sent a message that can’t be read.')
      return
    }
    this.#retry.stop()
    const isAnswer = !!message.filter || !!message.error
    // While a request is pending, only a response shows that the service works: observations may continue regardless.
    if (isAnswer || !this.#questions.length) this.#heardAt = Date.now()
    if (message.attributes) this.emit('observation', message)
    else if (isAnswer) {
      const question = this.#questions.shift()
      const error = errorIn(message)
      if (error) question?.refuse(error)
      else question?.answer()
    }
  }

  /** Detects a dead connection: browsers don't notice when a cable is unplugged. */
  #listen(): void {
    const silence = Date.now() - this.#heardAt
    if (silence > 2 * patience) this.#lose()
    else if (silence > patience && !this.#questions.length) this.ask().catch(() => {})
  }

  #lose(): void {
    this.#drop()
    this.#retry.schedule()
    this.emit('lost', {})
  }

  #drop(): void {
    const socket = this.#socket
    this.#socket = this.#opening = null
    clearInterval(this.#watch)
    socket?.close()
    for (const { refuse } of this.#questions.splice(0)) refuse(new Error('The connection was closed.'))
  }
}
