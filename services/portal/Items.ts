import { randomBytes } from 'node:crypto'
import ServiceFault from '../ServiceFault'
import type Counts from '../stores/Counts'
import type { Archive } from '../stores/Store'
import shareNext from '../stores/shareNext'

export interface Item {
  id: string
  owner: string
  title: string
  type: string
  typeKeywords: string[]
  tags: string[]
  snippet: string
  description: string
  accessInformation: string
  licenseInfo: string
  /** West and south, east and north, in degrees. */
  extent: [number, number][]
  spatialReference?: string | null
  url?: string | null
  name?: string | null
  access: 'public' | 'org' | 'shared' | 'private'
  /** The groups that it is shared with. */
  groups: string[]
  created: number
  modified: number
  numViews: number
  thumbnail?: string | null
  /** Media type of the data, if there are any. */
  dataType?: string
}

/** The default values of a new item. */
export const undescribed = () => ({
  typeKeywords: [],
  tags: [],
  snippet: '',
  description: '',
  accessInformation: '',
  licenseInfo: '',
  groups: [],
  numViews: 0,
})

/** An item that comes with the system. If it's changed, the stored version takes precedence. */
export interface Delivered {
  item: Item
  data?: object
}

/**
 * Replaces the origin of these services in stored URLs. Responses contain the origin of the request instead, so that
 * items keep working when the port or host changes.
 */
export const placeholderOrigin = 'http://services.invalid'

/** Replaces the origin of these services with the placeholder in a text that will be stored. */
export function toStored(text: string, origin: string): string {
  const parts = text.split(origin)
  return parts.reduce((whole, part) => whole + (/^[\w.:-]/.test(part) ? origin : placeholderOrigin) + part)
}

/** Milliseconds. */
const year = 365 * 24 * 3_600_000

interface Stored {
  item: Item
  deleted?: boolean
}

/** An item, with its data and thumbnail if they are new. */
export interface Contents {
  item: Item
  data?: Buffer
  thumbnail?: Buffer
}

/** Follows the ID in the name of an item's record. Without this file, the item doesn't exist. */
const record = '/item.json'

/** The portal's items: those that come with the system, and the stored ones, which take precedence. */
export default class Items {
  #items = new Map<string, Item>()
  #delivered = new Map<string, Delivered>()
  /** When the loaded version of each stored item was stored. */
  #known = new Map<string, number>()
  #damaged = new Set<string>()
  #stamp: string | undefined
  #viewsRead = 0
  #writing: Promise<unknown> = Promise.resolve()

  constructor(
    private archive: Archive,
    private counts: Counts,
    delivered: Delivered[],
    /** The current name of the account that owns all stored items, so that renaming it doesn't orphan them. */
    private owner?: string,
  ) {
    for (const entry of delivered) {
      this.#items.set(entry.item.id, entry.item)
      this.#delivered.set(entry.item.id, entry)
    }
  }

  get all(): Item[] {
    return [...this.#items.values()]
  }

  find(id: string): Item | undefined {
    return this.#items.get(id)
  }

  /** Whether an item no longer exists. Damaged items can't be read, but what belongs to them must stay. */
  isGone(id: string): boolean {
    return !this.#items.has(id) && !this.#damaged.has(id)
  }

  async data(id: string): Promise<Buffer | undefined> {
    const stored = this.#known.has(id) ? await this.archive.get(`${id}/data`) : undefined
    if (stored) return stored.data
    const data = this.#delivered.get(id)?.data
    return data && Buffer.from(JSON.stringify(data))
  }

  async thumbnail(id: string): Promise<Buffer | undefined> {
    return this.#known.has(id) ? (await this.archive.get(`${id}/thumbnail`))?.data : undefined
  }

  /** Counts a view without waiting for the counter that all processes share. */
  countView(item: Item) {
    item.numViews++
    this.counts.add(`view ${item.id}`, year, Infinity).then(
      (count) => {
        item.numViews = Math.max(item.numViews, count)
      },
      () => {},
    )
  }

  /** Stores an item, with its data and thumbnail if they are new. */
  async put(item: Item, data?: Buffer, thumbnail?: Buffer) {
    await this.#store(item.id, () => ({ item, data, thumbnail }))
  }

  /** Applies a change to the latest version of an item, so that simultaneous changes aren't lost. */
  async change(id: string, work: (item: Item) => Contents) {
    await this.#store(id, () => work(this.#present(id)))
  }

  async remove(id: string) {
    if (this.#delivered.has(id))
      return this.#store(id, () => ({ item: this.#present(id), deleted: true as const }))
    await this.#inTurn(async () => {
      await this.archive.delete([id])
      this.#forget(id)
    })
  }

  /** Loads what this or another process has stored since the last call. */
  refresh = shareNext(async () => {
    await this.#readViews()
    const stamp = await this.archive.stamp()
    if (stamp === this.#stamp) return
    const files = await this.archive.list()
    const stored = new Map<string, number>()
    for (const [name, since] of files)
      if (name.endsWith(record)) stored.set(name.slice(0, -record.length), since)
    for (const [id, since] of stored) if (this.#known.get(id) !== since) await this.#restore(id, since)
    for (const id of this.#known.keys()) if (!stored.has(id)) this.#forget(id)
    this.#stamp = stamp
  })

  /** Search results are sorted by views, so all processes need nearly the same counts. */
  async #readViews() {
    if (Date.now() - this.#viewsRead < 10_000) return
    this.#viewsRead = Date.now()
    for (const [id, count] of await this.counts.read('view ')) {
      const item = this.#items.get(id)
      if (item) item.numViews = Math.max(item.numViews, count)
    }
  }

  async #restore(id: string, since: number) {
    try {
      const file = await this.archive.get(id + record)
      // Another process has just deleted it.
      if (!file) return this.#forget(id)
      const stored: Stored = JSON.parse(String(file.data))
      this.#take(id, stored, since)
    } catch (error) {
      // If the database can't be reached, the item itself isn't damaged.
      if (error instanceof ServiceFault) throw error
      this.#damaged.add(id)
      // Lets the next change to the item overwrite the damaged file.
      this.#known.set(id, since)
      console.error(`The portal's item ${id} can't be read and was skipped:`, (error as Error).message)
    }
  }

  #forget(id: string) {
    this.#items.delete(id)
    this.#known.delete(id)
  }

  #present(id: string): Item {
    const item = this.#items.get(id)
    if (!item) throw new ServiceFault(404, 'Item does not exist or is inaccessible.')
    return item
  }

  async #store(id: string, work: () => Contents & Pick<Stored, 'deleted'>) {
    await this.#inTurn(async () => {
      for (;;) {
        const known = this.#known.get(id)
        const { item, deleted, data, thumbnail } = work()
        const files = {
          [id + record]: { data: Buffer.from(JSON.stringify({ item, deleted } satisfies Stored)) },
          ...(data && { [`${id}/data`]: { data } }),
          ...(thumbnail && { [`${id}/thumbnail`]: { data: thumbnail } }),
        }
        const since = await this.archive.update(files, known)
        if (since !== undefined) {
          // If a refresh has finished in the meantime, it has loaded a newer version.
          if (this.#known.get(id) === known) this.#take(id, { item, deleted }, since)
          return
        }
        await this.refresh()
      }
    })
  }

  /** Runs changes one after the other, so that each builds on the one before. */
  #inTurn(work: () => Promise<void>): Promise<void> {
    const done = this.#writing.then(work)
    this.#writing = done.catch(() => {})
    return done
  }

  #take(id: string, { item, deleted }: Stored, since: number) {
    if (deleted) this.#items.delete(id)
    else this.#items.set(id, { ...item, owner: this.owner ?? item.owner })
    this.#known.set(id, since)
    this.#damaged.delete(id)
  }
}

export function newId(): string {
  return randomBytes(16).toString('hex')
}
