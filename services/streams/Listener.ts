import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import faultOf from '../database/faultOf'
import ServiceFault from '../ServiceFault'
import type Broadcast from './Broadcast'
import { type Filter, type FilterJson, readFilterJson } from './Filter'
import type { Observation } from './Stream'

/** How many bytes a listener may be behind. */
const maxBuffered = 1024 * 1024
/** How many waiting tasks it takes to skip observations, and to disconnect listeners who send more. */
const [skipThreshold, disconnectThreshold] = [20, 200]

const messages = new WeakMap<Observation, Buffer>()

/** Serializes an observation only once, no matter how many listeners there are. */
function messageOf(observation: Observation): Buffer {
  const message = messages.get(observation) ?? Buffer.from(JSON.stringify(observation))
  messages.set(observation, message)
  return message
}

/** A client that listens to a stream, and its filter. */
export default class Listener {
  #filterJson: FilterJson = { where: null, geometry: null }
  #filter: Filter | null = null
  /** Everything is sent in order, even if the database takes a while to filter it. */
  #lastTask: Promise<void> = Promise.resolve()
  #pendingCount = 0

  constructor(
    private connection: WebSocket,
    /** The socket that the connection uses. */
    private socket: Duplex,
    private broadcast: Pick<Broadcast, 'observe' | 'filterOf' | 'waitForTurn'>,
  ) {
    connection.on('error', () => connection.terminate())
    connection.on('message', (text) => {
      // Clients have no reason to send messages faster than we respond.
      if (this.#pendingCount > disconnectThreshold) connection.terminate()
      else this.#queue(() => this.#updateFilter(String(text)))
    })
    // New listeners get the current state immediately.
    this.#sendAll()
  }

  notify(observations: Observation[]) {
    // Messages for a client that no longer reads them would stay in memory forever.
    if (this.connection.bufferedAmount > maxBuffered) this.connection.terminate()
    // Skip observations that would arrive late.
    else if (observations.length && this.#pendingCount < skipThreshold)
      this.#queue(() => this.#send(observations))
  }

  #sendAll() {
    this.notify(this.broadcast.observe())
  }

  #queue(task: () => Promise<void>) {
    this.#pendingCount++
    this.#lastTask = this.#lastTask
      .then(task)
      // The client will reconnect, and find out what is wrong when it sends the same filter again.
      .catch(() => this.connection.terminate())
      .finally(() => this.#pendingCount--)
  }

  async #send(observations: Observation[]) {
    const found = this.#filter ? await this.#filter(observations) : observations
    await this.broadcast.waitForTurn()
    // Send all observations at once.
    this.socket.cork()
    for (const observation of found) this.connection.send(messageOf(observation), { binary: false })
    this.socket.uncork()
  }

  /** Responds with the filter that applies from now on, and with the reason if it isn't the requested one. */
  async #updateFilter(text: string) {
    try {
      const { filter: requested } = readMessage(text)
      // A message without a filter only checks whether anyone responds.
      if (requested === undefined) return this.#respond()
      const filterJson = readFilterJson(requested)
      const filter = await this.broadcast.filterOf(filterJson)
      // Try the filter now, because only the database finds some errors.
      await filter?.(this.broadcast.observe())
      this.#filter = filter
      this.#filterJson = filterJson
    } catch (error) {
      const fault = error instanceof ServiceFault ? error : faultOf(error)
      if (!fault) console.error(error)
      return this.#respond(fault ?? new ServiceFault(500, 'The filter could not be used.'))
    }
    this.#respond()
    this.#sendAll()
  }

  #respond(fault?: ServiceFault) {
    this.connection.send(JSON.stringify({ filter: this.#filterJson, ...fault?.toJSON() }))
  }
}

function readMessage(text: string): { filter?: unknown } {
  try {
    return Object(JSON.parse(text))
  } catch {
    throw new ServiceFault(400, 'The message isn’t valid JSON.')
  }
}
