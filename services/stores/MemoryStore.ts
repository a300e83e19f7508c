import ServiceFault from '../ServiceFault'
import heaviestFirst, { minEntrySize } from './heaviestFirst'
import type Store from './Store'
import type { Limits, StoredFile } from './Store'

/** Stores files in memory for a while. */
export default class MemoryStore<File extends StoredFile> implements Store<File> {
  #files = new Map<string, { file: File; storedAt: number }>()
  #size = 0

  constructor(private limits: Limits) {}

  async put(files: Record<string, File>) {
    if (Object.values(files).some(({ data }) => data.length > this.limits.size))
      throw new ServiceFault(413, 'The file is too large to be stored.')
    await this.delete(Object.keys(files))
    for (const [name, file] of Object.entries(files)) {
      this.#files.set(name, { file, storedAt: performance.now() })
      this.#size += sizeOf(file)
    }
    this.#evict()
  }

  async get(name: string) {
    this.#evict()
    return this.#files.get(name)?.file
  }

  async delete(names: string[]) {
    for (const name of names) this.#remove(name)
  }

  #evict() {
    const { size: maxSize, age: maxAge } = this.limits
    for (const [oldest, { storedAt }] of this.#files) {
      if (performance.now() - storedAt <= maxAge) break
      this.#remove(oldest)
    }
    if (this.#size <= maxSize) return
    const entries = [...this.#files].map(([name, { file }]) => ({
      name,
      size: sizeOf(file),
      visitor: file.visitor,
    }))
    for (const { name } of heaviestFirst(entries)) {
      if (this.#size <= maxSize) return
      this.#remove(name)
    }
  }

  #remove(name: string) {
    const found = this.#files.get(name)
    if (!found) return
    this.#size -= sizeOf(found.file)
    this.#files.delete(name)
  }
}

function sizeOf({ data }: StoredFile): number {
  return Math.max(data.length, minEntrySize)
}
