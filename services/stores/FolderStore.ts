import { randomBytes } from 'node:crypto'
import { mkdir, open, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import rename from './rename'
import type { Archive } from './Store'
import { sync } from './sync'

/** Marks a folder whose files are complete and only have to be moved to their final locations. */
const completeSuffix = '.complete'

/** Files in a folder that only one process uses. Changes are permanent, even if the power fails right after them. */
export default class FolderStore implements Archive {
  /** Contains new files until all that belong together are complete, and files that are being deleted. */
  private stagingFolder: string

  /** With `isTemporary`, writing is faster, but files may be lost in a power failure. */
  constructor(
    private folder: string,
    private isTemporary = false,
  ) {
    this.stagingFolder = `${folder}.new`
  }

  /** Completes changes that were interrupted when the services ended. Must run before the folder is used. */
  async resume() {
    for (const path of [this.folder, this.stagingFolder]) await mkdir(path, { recursive: true })
    await sync(dirname(this.folder))
    for (const name of await readdir(this.stagingFolder)) {
      const stagingPath = join(this.stagingFolder, name)
      if (name.endsWith(completeSuffix)) await this.#moveToFolder(stagingPath)
      await this.#discard(stagingPath)
    }
  }

  async put(files: Record<string, { data: Uint8Array }>) {
    const entries = Object.entries(files)
    let stagingPath = this.#newStagingPath()
    try {
      await mkdir(stagingPath, { recursive: true })
      await Promise.all(
        entries.map(([name, { data }]) =>
          writeFile(join(stagingPath, encodeURIComponent(name)), data, { flush: !this.isTemporary }),
        ),
      )
      // A single file is moved in one step.
      if (entries.length > 1) {
        await this.#sync(stagingPath)
        await rename(stagingPath, stagingPath + completeSuffix)
        stagingPath += completeSuffix
        await this.#sync(this.stagingFolder)
      }
      await this.#moveToFolder(stagingPath)
    } finally {
      await this.#discard(stagingPath)
    }
  }

  async update(files: Record<string, { data: Uint8Array }>) {
    await this.put(files)
    return 0
  }

  async get(name: string) {
    const data = await readFile(join(this.folder, name)).catch(ignoreMissing)
    // An empty file is what remains of one that was lost.
    return data && (data.length || !this.isTemporary) ? { data } : undefined
  }

  async open(name: string) {
    return (await open(join(this.folder, name)).catch(ignoreMissing))?.createReadStream()
  }

  async delete(names: string[]) {
    const stagingPath = this.#newStagingPath()
    await mkdir(stagingPath, { recursive: true })
    await Promise.all(
      names.map((name) =>
        rename(join(this.folder, name), join(stagingPath, encodeURIComponent(name))).catch(ignoreMissing),
      ),
    )
    await this.#sync(this.folder)
    await this.#discard(stagingPath)
  }

  async list() {
    const names = await readdir(this.folder, { recursive: true }).catch(ignoreMissing)
    return new Map(names?.map((name) => [name.replaceAll('\\', '/'), 0]))
  }

  async stamp() {
    return ''
  }

  #newStagingPath(): string {
    return join(this.stagingFolder, randomBytes(8).toString('hex'))
  }

  /** Windows doesn't delete files that are still being read. They are deleted at the next start. */
  async #discard(stagingPath: string) {
    await rm(stagingPath, { recursive: true, force: true }).catch((error) => {
      if (process.platform !== 'win32') throw error
    })
  }

  async #moveToFolder(stagingPath: string) {
    const folders = new Set([this.folder])
    for (const name of await readdir(stagingPath)) {
      const file = join(this.folder, decodeURIComponent(name))
      await mkdir(dirname(file), { recursive: true })
      await rename(join(stagingPath, name), file)
      folders.add(dirname(file))
    }
    await Promise.all([...folders].map((folder) => this.#sync(folder)))
  }

  async #sync(folder: string) {
    if (!this.isTemporary) await sync(folder)
  }
}

function ignoreMissing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT') throw error
}
