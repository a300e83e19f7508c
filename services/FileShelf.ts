import { randomBytes } from 'node:crypto'

interface Limits {
  /** Bytes of all files together. */
  size: number
  /** Milliseconds. */
  age: number
  files?: number
}

/** Files that are kept in memory for a while; where there's no more room, the oldest go. */
export default class FileShelf<File extends { data: Uint8Array }> {
  #files = new Map<string, { file: File; since: number }>()
  #size = 0

  constructor(private limits: Limits) {}

  /** Keeps a file and answers its name, which nobody can guess. */
  add(file: File, ending = ''): string {
    const name = randomBytes(16).toString('hex') + ending
    this.#files.set(name, { file, since: Date.now() })
    this.#size += file.data.length
    this.#clear()
    return name
  }

  find(name: string): File | undefined {
    this.#clear()
    return this.#files.get(name)?.file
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
