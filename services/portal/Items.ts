import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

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

interface Stored {
  item: Item
  deleted?: boolean
}

/** The portal's items: those that come with the system, and over them those of the data folder. */
export default class Items {
  #items = new Map<string, Item>()
  #delivered = new Map<string, Delivered>()
  #changed = new Set<string>()
  #damaged = new Set<string>()

  constructor(
    private folder: string,
    delivered: Delivered[],
  ) {
    for (const entry of delivered) {
      this.#items.set(entry.item.id, entry.item)
      this.#delivered.set(entry.item.id, entry)
    }
    mkdirSync(folder, { recursive: true })
    for (const id of readdirSync(folder)) this.#restore(id)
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

  data(id: string): Buffer | undefined {
    const file = join(this.folder, id, 'data')
    if (this.#changed.has(id) && existsSync(file)) return readFileSync(file)
    const data = this.#delivered.get(id)?.data
    return data && Buffer.from(JSON.stringify(data))
  }

  thumbnail(id: string): Buffer | undefined {
    const file = join(this.folder, id, 'thumbnail')
    return this.#changed.has(id) && existsSync(file) ? readFileSync(file) : undefined
  }

  /** Stores an item with what of its data and picture is new. */
  put(item: Item, data?: Buffer, thumbnail?: Buffer) {
    this.#write(item.id, { data, thumbnail, 'item.json': JSON.stringify({ item } satisfies Stored) })
    this.#items.set(item.id, item)
    this.#changed.add(item.id)
  }

  remove(item: Item) {
    if (this.#delivered.has(item.id)) {
      this.#write(item.id, { 'item.json': JSON.stringify({ item, deleted: true } satisfies Stored) })
    } else rmSync(join(this.folder, item.id), { recursive: true, force: true })
    this.#items.delete(item.id)
  }

  #restore(id: string) {
    try {
      const { item, deleted } = JSON.parse(readFileSync(join(this.folder, id, 'item.json'), 'utf8')) as Stored
      if (deleted) this.#items.delete(id)
      else this.#items.set(id, item)
      this.#changed.add(id)
    } catch (error) {
      this.#damaged.add(id)
      console.error(`The portal's item ${id} can't be read and is left out:`, (error as Error).message)
    }
  }

  /** The files are there whole or not at all, whatever happens in between. */
  #write(id: string, files: Record<string, string | Buffer | undefined>) {
    const folder = join(this.folder, id)
    const given = Object.entries(files).flatMap(([name, content]) =>
      content === undefined ? [] : [{ file: join(folder, name), content }],
    )
    mkdirSync(folder, { recursive: true })
    try {
      for (const { file, content } of given) writeFileSync(`${file}.new`, content)
    } catch (error) {
      for (const { file } of given) rmSync(`${file}.new`, { force: true })
      if (!readdirSync(folder).length) rmSync(folder, { recursive: true })
      throw error
    }
    for (const { file } of given) renameSync(`${file}.new`, file)
  }
}

export function newId(): string {
  return randomBytes(16).toString('hex')
}
