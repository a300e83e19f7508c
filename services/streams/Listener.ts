import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import faultOf from '../database/faultOf'
import ServiceFault from '../ServiceFault'
import type Broadcast from './Broadcast'
import { type Filter, type FilterJson, readFilterJson } from './Filter'
import type { Observation } from './Stream'

/** Bytes that a listener may be behind. */
const mostUnread = 1024 * 1024
/** Tasks that may wait for the database until observations are left out, and until whoever asks on is sent away. */
const [busy, flooded] = [20, 200]

const messages = new WeakMap<Observation, Buffer>()

/** An observation is written once, however many listen. */
function messageOf(observation: Observation): Buffer {
  const message = messages.get(observation) ?? Buffer.from(JSON.stringify(observation))
  messages.set(observation, message)
  return message
}

/** One who listens to a stream, and says which of it. */
export default class Listener {
  #wanted: FilterJson = { where: null, geometry: null }
  #filter: Filter | null = null
  /** All that is sent goes out in its order, also what takes the database a while. */
  #turn: Promise<void> = Promise.resolve()
  #waiting = 0

  constructor(
    private connection: WebSocket,
    /** What the connection goes over. */
    private socket: Duplex,
    private source: Pick<Broadcast, 'observe' | 'filterOf' | 'takeTurn'>,
  ) {
    connection.on('error', () => connection.terminate())
    connection.on('message', (text) => {
      // Nobody has a reason to ask faster than is answered.
      if (this.#waiting > flooded) connection.terminate()
      else this.#queue(() => this.#ask(String(text)))
    })
    // Whoever comes sees at once how things are.
    this.#tellAll()
  }

  tell(observations: Observation[]) {
    // Who doesn't read any more would have all of it kept for ever.
    if (this.connection.bufferedAmount > mostUnread) this.connection.terminate()
    // What would come late is no news.
    else if (observations.length && this.#waiting < busy) this.#queue(() => this.#send(observations))
  }

  #tellAll() {
    this.tell(this.source.observe())
  }

  #queue(task: () => Promise<void>) {
    this.#waiting++
    this.#turn = this.#turn
      .then(task)
      // It comes back, and is told what is wrong when it asks for the same again.
      .catch(() => this.connection.terminate())
      .finally(() => this.#waiting--)
  }

  async #send(observations: Observation[]) {
    const found = this.#filter ? await this.#filter(observations) : observations
    await this.source.takeTurn()
    // All of them leave at once.
    this.socket.cork()
    for (const observation of found) this.connection.send(messageOf(observation), { binary: false })
    this.socket.uncork()
  }

  /** Answers with the filter that holds from now on, and why, if it isn't the one that was asked for. */
  async #ask(text: string) {
    try {
      const { filter: asked } = readMessage(text)
      // Who only asks wants to know whether somebody is there.
      if (asked === undefined) return this.#answer()
      const wanted = readFilterJson(asked)
      const filter = await this.source.filterOf(wanted)
      // What only the database finds wrong is said at once, too.
      await filter?.(this.source.observe())
      this.#filter = filter
      this.#wanted = wanted
    } catch (error) {
      const fault = error instanceof ServiceFault ? error : faultOf(error)
      if (!fault) console.error(error)
      return this.#answer(fault ?? new ServiceFault(500, 'The filter could not be used.'))
    }
    this.#answer()
    this.#tellAll()
  }

  #answer(fault?: ServiceFault) {
    this.connection.send(JSON.stringify({ filter: this.#wanted, ...fault?.toJSON() }))
  }
}

function readMessage(text: string): { filter?: unknown } {
  try {
    return Object(JSON.parse(text))
  } catch {
    throw new ServiceFault(400, 'The message isn’t valid JSON.')
  }
}
