import type Store from './Store'
import type { Limits, StoredFile } from './Store'

/** Files that are kept in memory for a while. */
export default class MemoryStore<File extends StoredFile> implements Store<File> {
  #files = new Map<string, { file: File; since: number }>()
  #size = 0

  constructor(private limits: Limits) {}

  async put(files: Record<string, File>) {
    await this.delete(Object.keys(files))
    for (const [name, file] of Object.entries(files)) {
      this.#files.set(name, { file, since: Date.now() })
      this.#size += file.data.length
    }
    this.#clear()
  }

  async get(name: string) {
    this.#clear()
    return this.#files.get(name)?.file
  }

  async delete(names: string[]) {
    for (const name of names) {
      this.#size -= this.#files.get(name)?.file.data.length ?? 0
      this.#files.delete(name)
    }
  }

  #clear() {
    const { size, age, files = Infinity } = this.limits
    for (const [oldest, { file, since }] of this.#files) {
      if (this.#size <= size && this.#files.size <= files && Date.now() - since <= age) return
      this.#size -= file.data.length
      this.#files.delete(oldest)
    }
  }
}
