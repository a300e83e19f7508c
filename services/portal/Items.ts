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

/** What an item says of itself before anybody describes it. */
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

/** An item that comes with the system, until somebody changes it. */
export interface Delivered {
  item: Item
  data?: object
}

/**
 * Stored addresses of these services begin with this name. It gives way to the address that a request came
 * to, so that moving to another port or host breaks no item.
 */
export const home = 'http://services.invalid'

/** Addresses of these services in a text that is to be stored, made independent of port and host. */
export function toStored(text: string, origin: string): string {
  const parts = text.split(origin)
  return parts.reduce((whole, part) => whole + (/^[\w.:-]/.test(part) ? origin : home) + part)
}

/** Milliseconds. */
const year = 365 * 24 * 3_600_000

interface Stored {
  item: Item
  deleted?: boolean
}

/** The portal's items: those that come with the system, and over them those that somebody has stored. */
export default class Items {
  #items = new Map<string, Item>()
  #delivered = new Map<string, Delivered>()
  /** Since when each stored item is as it is known here. */
  #known = new Map<string, number>()
  #damaged = new Set<string>()
  #stamp: string | undefined
  #viewsRead = 0
  #writing: Promise<unknown> = Promise.resolve()

  constructor(
    private archive: Archive,
    private counts: Counts,
    delivered: Delivered[],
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

  /** An item whose file can't be read is left out, but what belongs to it must stay. */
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

  /** Somebody looks at an item, and needn't wait until the others know. */
  countView(item: Item) {
    item.numViews++
    this.counts.add(`view ${item.id}`, year, Infinity).then(
      (count) => {
        item.numViews = Math.max(item.numViews, count)
      },
      () => {},
    )
  }

  /** Stores an item with what of its data and picture is new. */
  async put(item: Item, data?: Buffer, thumbnail?: Buffer) {
    await this.#change(item, item, {
      ...(data && { data }),
      ...(thumbnail && { thumbnail }),
      'item.json': recordOf({ item }),
    })
  }

  async remove(item: Item) {
    const isDelivered = this.#delivered.has(item.id)
    await this.#change(item, undefined, isDelivered && { 'item.json': recordOf({ item, deleted: true }) })
  }

  /** Takes over what was stored since the last time, here or by another process. */
  refresh = shareNext(async () => {
    await this.#readViews()
    const stamp = await this.archive.stamp()
    if (stamp === this.#stamp) return
    const files = await this.archive.list()
    const ids = new Set([...files.keys()].map((name) => name.split('/')[0]))
    const changed = [...ids].filter((id) => this.#known.get(id) !== (files.get(`${id}/item.json`) ?? 0))
    for (const id of changed) await this.#restore(id, files.get(`${id}/item.json`) ?? 0)
    for (const id of this.#known.keys()) if (!ids.has(id)) this.#forget(id)
    this.#stamp = stamp
  })

  /** They put lists in order, which should be the same for a while whoever answers. */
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
      const file = await this.archive.get(`${id}/item.json`)
      const { item, deleted } = JSON.parse(String(file?.data)) as Stored
      if (deleted) this.#items.delete(id)
      else this.#items.set(id, item)
      this.#known.set(id, since)
      this.#damaged.delete(id)
    } catch (error) {
      // Nothing is wrong with the item where the database can't be reached.
      if (error instanceof ServiceFault) throw error
      this.#damaged.add(id)
      console.error(`The portal's item ${id} can't be read and is left out:`, (error as Error).message)
    }
  }

  #forget(id: string) {
    this.#items.delete(id)
    this.#known.delete(id)
  }

  /** Whoever changes the item next goes on from here; what can't be stored is taken back. */
  async #change({ id }: Item, item: Item | undefined, files: Record<string, Buffer> | false) {
    const before = this.#items.get(id)
    this.#set(id, item)
    const stored = Object.entries(files || {}).map(([name, data]) => [`${id}/${name}`, { data }] as const)
    const written = this.#writing.then(() =>
      files ? this.archive.put(Object.fromEntries(stored)) : this.archive.delete([id]),
    )
    this.#writing = written.catch(() => {})
    try {
      await written
    } catch (error) {
      if (this.#items.get(id) === item) this.#set(id, before)
      throw error
    }
    if (files) this.#known.set(id, 0)
    else this.#known.delete(id)
  }

  #set(id: string, item: Item | undefined) {
    if (item) this.#items.set(id, item)
    else this.#items.delete(id)
  }
}

function recordOf(stored: Stored): Buffer {
  return Buffer.from(JSON.stringify(stored))
}

export function newId(): string {
  return randomBytes(16).toString('hex')
}
