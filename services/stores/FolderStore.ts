import { randomBytes } from 'node:crypto'
import { mkdir, open, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import rename from './rename'
import type { Archive } from './Store'
import { sync } from './sync'

/** Ends the name of a folder whose files are all there, and only have to be moved to their places. */
const complete = '.complete'

/** Files in a folder of one process's own. What is kept or deleted stays so, even if the power fails at that moment. */
export default class FolderStore implements Archive {
  /** Where files lie until all that belong together are there, and what goes. */
  private passage: string

  /** What passes may get lost, and costs the disk less for that. */
  constructor(
    private folder: string,
    private isPassing = false,
  ) {
    this.passage = `${folder}.new`
  }

  /** Ends what was broken off when the services were, before anybody uses the folder. */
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
      // A single one gets to its place at one stroke.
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
    // That is what is left of a file that got lost.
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

  /** Windows keeps what somebody still reads: that goes at the next start. */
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
