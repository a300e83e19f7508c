import { randomBytes } from 'node:crypto'
import ServiceFault from '../ServiceFault'
import type Counts from '../stores/Counts'
import coalesceRuns from '../stores/coalesceRuns'
import type { Archive } from '../stores/Store'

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
export const createItemDefaults = () => ({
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
export interface BuiltInItem {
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
  return parts.reduce((result, part) => result + (/^[\w.:-]/.test(part) ? origin : placeholderOrigin) + part)
}

/** Milliseconds. */
const year = 365 * 24 * 3_600_000

interface StoredItem {
  item: Item
  deleted?: boolean
}

/** An item, with its data and thumbnail if they are new. */
export interface ItemContents {
  item: Item
  data?: Buffer
  thumbnail?: Buffer
}

/** Follows the ID in the name of an item's record. Without this file, the item doesn't exist. */
const recordSuffix = '/item.json'

/** The portal's items: those that come with the system, and the stored ones, which take precedence. */
export default class Items {
  #items = new Map<string, Item>()
  #builtIn = new Map<string, BuiltInItem>()
  /** When the loaded version of each stored item was stored. */
  #storedAt = new Map<string, number>()
  #damaged = new Set<string>()
  #stamp: string | undefined
  #viewsReadAt = 0
  #lastChange: Promise<unknown> = Promise.resolve()

  constructor(
    private archive: Archive,
    private counts: Counts,
    builtIn: BuiltInItem[],
    /** The current name of the account that owns all stored items, so that renaming it doesn't orphan them. */
    private owner?: string,
  ) {
    for (const entry of builtIn) {
      this.#items.set(entry.item.id, entry.item)
      this.#builtIn.set(entry.item.id, entry)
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

  async readData(id: string): Promise<Buffer | undefined> {
    const stored = this.#storedAt.has(id) ? await this.archive.get(`${id}/data`) : undefined
    if (stored) return stored.data
    const data = this.#builtIn.get(id)?.data
    return data && Buffer.from(JSON.stringify(data))
  }

  async readThumbnail(id: string): Promise<Buffer | undefined> {
    return this.#storedAt.has(id) ? (await this.archive.get(`${id}/thumbnail`))?.data : undefined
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
  async change(id: string, update: (item: Item) => ItemContents) {
    await this.#store(id, () => update(this.#findOrThrow(id)))
  }

  async remove(id: string) {
    if (this.#builtIn.has(id))
      return this.#store(id, () => ({ item: this.#findOrThrow(id), deleted: true as const }))
    await this.#enqueue(async () => {
      await this.archive.delete([id])
      this.#forget(id)
    })
  }

  /** Loads what this or another process has stored since the last call. */
  refresh = coalesceRuns(async () => {
    await this.#readViews()
    const stamp = await this.archive.stamp()
    if (stamp === this.#stamp) return
    const files = await this.archive.list()
    const stored = new Map<string, number>()
    for (const [name, storedAt] of files)
      if (name.endsWith(recordSuffix)) stored.set(name.slice(0, -recordSuffix.length), storedAt)
    for (const [id, storedAt] of stored)
      if (this.#storedAt.get(id) !== storedAt) await this.#load(id, storedAt)
    for (const id of this.#storedAt.keys()) if (!stored.has(id)) this.#forget(id)
    this.#stamp = stamp
  })

  /** Search results are sorted by views, so all processes need nearly the same counts. */
  async #readViews() {
    if (Date.now() - this.#viewsReadAt < 10_000) return
    this.#viewsReadAt = Date.now()
    for (const [id, count] of await this.counts.read('view ')) {
      const item = this.#items.get(id)
      if (item) item.numViews = Math.max(item.numViews, count)
    }
  }

  async #load(id: string, storedAt: number) {
    try {
      const file = await this.archive.get(id + recordSuffix)
      // Another process has just deleted it.
      if (!file) return this.#forget(id)
      const stored: StoredItem = JSON.parse(String(file.data))
      this.#apply(id, stored, storedAt)
    } catch (error) {
      // If the database can't be reached, the item itself isn't damaged.
      if (error instanceof ServiceFault) throw error
      this.#damaged.add(id)
      // Lets the next change to the item overwrite the damaged file.
      this.#storedAt.set(id, storedAt)
      console.error(`The portal's item ${id} can't be read and was skipped:`, (error as Error).message)
    }
  }

  #forget(id: string) {
    this.#items.delete(id)
    this.#storedAt.delete(id)
  }

  #findOrThrow(id: string): Item {
    const item = this.#items.get(id)
    if (!item) throw new ServiceFault(404, 'Item does not exist or is inaccessible.')
    return item
  }

  async #store(id: string, work: () => ItemContents & Pick<StoredItem, 'deleted'>) {
    await this.#enqueue(async () => {
      for (;;) {
        const previous = this.#storedAt.get(id)
        const { item, deleted, data, thumbnail } = work()
        const files = {
          [id + recordSuffix]: { data: Buffer.from(JSON.stringify({ item, deleted } satisfies StoredItem)) },
          ...(data && { [`${id}/data`]: { data } }),
          ...(thumbnail && { [`${id}/thumbnail`]: { data: thumbnail } }),
        }
        const storedAt = await this.archive.update(files, previous)
        if (storedAt !== undefined) {
          // If a refresh has finished in the meantime, it has loaded a newer version.
          if (this.#storedAt.get(id) === previous) this.#apply(id, { item, deleted }, storedAt)
          return
        }
        await this.refresh()
      }
    })
  }

  /** Runs changes one after the other, so that each builds on the one before. */
  #enqueue(work: () => Promise<void>): Promise<void> {
    const done = this.#lastChange.then(work)
    this.#lastChange = done.catch(() => {})
    return done
  }

  #apply(id: string, { item, deleted }: StoredItem, storedAt: number) {
    if (deleted) this.#items.delete(id)
    else this.#items.set(id, { ...item, owner: this.owner ?? item.owner })
    this.#storedAt.set(id, storedAt)
    this.#damaged.delete(id)
  }
}

export function newId(): string {
  return randomBytes(16).toString('hex')
}
