import { randomBytes } from 'node:crypto'
import { mkdir, open, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import rename from './rename'
import type { Archive } from './Store'
import { sync } from './sync'

/** Marks a folder whose files are complete and only have to be moved to their final locations. */
const complete = '.complete'

/** Files in a folder that only one process uses. Changes are permanent, even if the power fails right after them. */
export default class FolderStore implements Archive {
  /** Contains new files until all that belong together are complete, and files that are being deleted. */
  private passage: string

  /** With `isPassing`, writing is faster, but files may be lost in a power failure. */
  constructor(
    private folder: string,
    private isPassing = false,
  ) {
    this.passage = `${folder}.new`
  }

  /** Completes changes that were interrupted when the services ended. Must run before the folder is used. */
  async resume() {
    for (const path of [this.folder, this.passage]) await mkdir(path, { recursive: true })
    await sync(dirname(this.folder))
    for (const name of await readdir(this.passage)) {
      const place = join(this.passage, name)
      if (name.endsWith(complete)) await this.#moveIn(place)
      await this.#clear(place)
    }
  }

  async put(files: Record<string, { data: Uint8Array }>) {
    const given = Object.entries(files)
    let place = this.#newPlace()
    try {
      await mkdir(place, { recursive: true })
      await Promise.all(
        given.map(([name, { data }]) =>
          writeFile(join(place, encodeURIComponent(name)), data, { flush: !this.isPassing }),
        ),
      )
      // A single file is moved in one step.
      if (given.length > 1) {
        await this.#sync(place)
        await rename(place, place + complete)
        place += complete
        await this.#sync(this.passage)
      }
      await this.#moveIn(place)
    } finally {
      await this.#clear(place)
    }
  }

  async update(files: Record<string, { data: Uint8Array }>) {
    await this.put(files)
    return 0
  }

  async get(name: string) {
    const data = await readFile(join(this.folder, name)).catch(noneIfMissing)
    // An empty file is what remains of one that was lost.
    return data && (data.length || !this.isPassing) ? { data } : undefined
  }

  async open(name: string) {
    return (await open(join(this.folder, name)).catch(noneIfMissing))?.createReadStream()
  }

  async delete(names: string[]) {
    const place = this.#newPlace()
    await mkdir(place, { recursive: true })
    await Promise.all(
      names.map((name) =>
        rename(join(this.folder, name), join(place, encodeURIComponent(name))).catch(noneIfMissing),
      ),
    )
    await this.#sync(this.folder)
    await this.#clear(place)
  }

  async list() {
    const names = await readdir(this.folder, { recursive: true }).catch(noneIfMissing)
    return new Map(names?.map((name) => [name.replaceAll('\\', '/'), 0]))
  }

  async stamp() {
    return ''
  }

  #newPlace(): string {
    return join(this.passage, randomBytes(8).toString('hex'))
  }

  /** Windows doesn't delete files that are still being read. They are deleted at the next start. */
  async #clear(place: string) {
    await rm(place, { recursive: true, force: true }).catch((error) => {
      if (process.platform !== 'win32') throw error
    })
  }

  async #moveIn(place: string) {
    const folders = new Set([this.folder])
    for (const name of await readdir(place)) {
      const file = join(this.folder, decodeURIComponent(name))
      await mkdir(dirname(file), { recursive: true })
      await rename(join(place, name), file)
      folders.add(dirname(file))
    }
    await Promise.all([...folders].map((folder) => this.#sync(folder)))
  }

  async #sync(folder: string) {
    if (!this.isPassing) await sync(folder)
  }
}

function noneIfMissing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT') throw error
}
