import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import type Database from '../database/Database'
import Pause from '../turns/Pause'
import compileFilter, { type Filter, type FilterJson } from './Filter'
import Listener from './Listener'
import type Stream from './Stream'
import type { Observation } from './Stream'

/** Milliseconds until each object's location is sent again, and the number of groups that take turns. */
const [interval, groupCount] = [1000, 10]

/** The maximum number of cached filters. */
const maxFilters = 100

/** Sends a stream's observations to all listeners, and pauses while there are none. */
export default class Broadcast {
  #server = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 })
  #listeners = new Set<Listener>()
  #filters = new Map<string, Promise<Filter | null>>()
  #timer: NodeJS.Timeout | undefined
  #group = 0
  #latest = { time: 0, observations: [] as Observation[] }
  #pause = new Pause()
  #sending = Promise.resolve()

  constructor(
    private stream: Stream,
    private database: Database,
  ) {}

  join(request: IncomingMessage, socket: Duplex, head: Buffer) {
    this.#server.handleUpgrade(request, socket, head, (connection) => {
      const listener = new Listener(connection, socket, this)
      this.#listeners.add(listener)
      connection.on(
        'close',
        () => this.#listeners.delete(listener) && !this.#listeners.size && this.#stopTimer(),
      )
      this.#timer ??= setInterval(() => this.#sendNextGroup(), interval / groupCount)
    })
  }

  close() {
    this.#stopTimer()
    for (const connection of this.#server.clients) connection.terminate()
    this.#server.close()
  }

  /** The current state of all objects. Calls at nearly the same time share the result. */
  observe(): Observation[] {
    const now = Date.now()
    if (now - this.#latest.time >= interval / groupCount)
      this.#latest = { time: now, observations: this.stream.observe(now) }
    return this.#latest.observations
  }

  /** Most listeners want the same filter, such as the one of a web map, so filters are cached. */
  filterOf(filterJson: FilterJson): Promise<Filter | null> {
    const key = JSON.stringify(filterJson)
    const filter = this.#filters.get(key) ?? compileFilter(this.database, this.stream, filterJson)
    if (this.#filters.size >= maxFilters) this.#filters.clear()
    this.#filters.set(key, filter)
    filter.catch(() => this.#filters.delete(key))
    return filter
  }

  /** Listeners are served one after the other. With thousands of them, this lets other requests in between. */
  waitForTurn(): Promise<void> {
    this.#sending = this.#sending.then(() => (this.#pause.isDue ? this.#pause.take() : undefined))
    return this.#sending
  }

  #stopTimer() {
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  #sendNextGroup() {
    this.#group = (this.#group + 1) % groupCount
    const observations = this.observe().filter((_, index) => index % groupCount === this.#group)
    for (const listener of this.#listeners) listener.notify(observations)
  }
}
