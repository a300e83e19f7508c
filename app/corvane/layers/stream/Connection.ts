import Evented from 'toolkit/Evented'
import type { GeometryJSON } from '../../geometry/Geometry'
import type { GraphicJSON } from '../../graphic'
import openWithToken from '../../io/openWithToken'
import { errorIn } from '../../io/ServiceError'
import Retry from '../Retry'

/** What a listener wants to hear of. */
export interface FilterJSON {
  where: string | null
  geometry: GeometryJSON | null
}

interface Question {
  answer(): void
  refuse(reason: unknown): void
}

type Message = GraphicJSON & { filter?: FilterJSON; error?: object }

/** Milliseconds of silence after which the service is asked whether it is still there. */
const patience = 10_000

/** Listens to a stream service; a connection that breaks is made again until `close`. */
export default class Connection extends Evented<{ open: object; lost: object; observation: GraphicJSON }> {
  addresses: string[] = []
  #socket: WebSocket | null = null
  /** What is to be opened as soon as its token is there. */
  #opening: object | null = null
  #retry = new Retry(() => this.open(), { first: 1000, longest: 30_000 })
  #attempts = 0
  /** Answers come in the order of the questions. */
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
      // One that is no address, or that a secure page mustn't ask, is as good as one that is silent.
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

  /** Says which observations are wanted from now on; fails when the service refuses that, or is lost. */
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
      console.warn('A stream sent something that can’t be read.')
      return
    }
    this.#retry.stop()
    const isAnswer = !!message.filter || !!message.error
    // Who goes on telling but never answers doesn't do what it was asked.
    if (isAnswer || !this.#questions.length) this.#heardAt = Date.now()
    if (message.attributes) this.emit('observation', message)
    else if (isAnswer) {
      const question = this.#questions.shift()
      const error = errorIn(message)
      if (error) question?.refuse(error)
      else question?.answer()
    }
  }

  /** The browser doesn't hear of a cable that was pulled. */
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
    for (const { refuse } of this.#questions.splice(0)) refuse(new Error('The stream was left.'))
  }
}
