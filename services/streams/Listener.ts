import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import faultOf from '../database/faultOf'
import ServiceFault from '../ServiceFault'
import type Broadcast from './Broadcast'
import { type Filter, type FilterJson, readFilterJson } from './Filter'
import type { Observation } from './Stream'

/** How many bytes a listener may be behind. */
const mostUnread = 1024 * 1024
/** How many waiting tasks it takes to skip observations, and to disconnect listeners who send more. */
const [busy, flooded] = [20, 200]

const messages = new WeakMap<Observation, Buffer>()

/** Serializes an observation only once, no matter how many listeners there are. */
function messageOf(observation: Observation): Buffer {
  const message = messages.get(observation) ?? Buffer.from(JSON.stringify(observation))
  messages.set(observation, message)
  return message
}

/** A client that listens to a stream, and its filter. */
export default class Listener {
  #wanted: FilterJson = { where: null, geometry: null }
  #filter: Filter | null = null
  /** Everything is sent in order, even if the database takes a while to filter it. */
  #turn: Promise<void> = Promise.resolve()
  #waiting = 0

  constructor(
    private connection: WebSocket,
    /** The socket that the connection uses. */
    private socket: Duplex,
    private source: Pick<Broadcast, 'observe' | 'filterOf' | 'takeTurn'>,
  ) {
    connection.on('error', () => connection.terminate())
    connection.on('message', (text) => {
      // Clients have no reason to send messages faster than we respond.
      if (this.#waiting > flooded) connection.terminate()
      else this.#queue(() => this.#ask(String(text)))
    })
    // New listeners get the current state immediately.
    this.#tellAll()
  }

  tell(observations: Observation[]) {
    // Messages for a client that no longer reads them would stay in memory forever.
    if (this.connection.bufferedAmount > mostUnread) this.connection.terminate()
    // Skip observations that would arrive late.
    else if (observations.length && this.#waiting < busy) this.#queue(() => this.#send(observations))
  }

  #tellAll() {
    this.tell(this.source.observe())
  }

  #queue(task: () => Promise<void>) {
    this.#waiting++
    this.#turn = this.#turn
      .then(task)
      // The client will reconnect, and find out what is wrong when it sends the same filter again.
      .catch(() => this.connection.terminate())
      .finally(() => this.#waiting--)
  }

  async #send(observations: Observation[]) {
    const found = this.#filter ? await this.#filter(observations) : observations
    await this.source.takeTurn()
    // Send all observations at once.
    this.socket.cork()
    for (const observation of found) this.connection.send(messageOf(observation), { binary: false })
    this.socket.uncork()
  }

  /** Responds with the filter that applies from now on, and with the reason if it isn't the requested one. */
  async #ask(text: string) {
    try {
      const { filter: asked } = readMessage(text)
      // A message without a filter only checks whether anyone responds.
      if (asked === undefined) return this.#answer()
      const wanted = readFilterJson(asked)
      const filter = await this.source.filterOf(wanted)
      // Try the filter now, because only the database finds some errors.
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
