import { randomBytes } from 'node:crypto'
import { mkdir, open, readdir, readFile, rename, rm, rmdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Archive } from './Store'

/** Files in a folder of one process's own. */
export default class FolderStore implements Archive {
  constructor(private folder: string) {}

  async put(files: Record<string, { data: Uint8Array }>) {
    const given = Object.entries(files).map(([name, { data }]) => {
      const file = join(this.folder, name)
      // Nobody reads half a file.
      return { data, file, unfinished: `${file}.${randomBytes(4).toString('hex')}` }
    })
    try {
      for (const { data, file, unfinished } of given) {
        await mkdir(dirname(file), { recursive: true })
        await writeFile(unfinished, data)
      }
    } catch (error) {
      for (const { file, unfinished } of given) {
        await rm(unfinished, { force: true })
        if (dirname(file) !== this.folder) await rmdir(dirname(file)).catch(() => {})
      }
      throw error
    }
    for (const { file, unfinished } of given) await rename(unfinished, file)
  }

  async get(name: string) {
    const data = await readFile(join(this.folder, name)).catch(noneIfMissing)
    return data && { data }
  }

  async open(name: string) {
    return (await open(join(this.folder, name)).catch(noneIfMissing))?.createReadStream()
  }

  async delete(names: string[]) {
    await Promise.all(names.map((name) => rm(join(this.folder, name), { recursive: true, force: true })))
  }

  async list() {
    const names = await readdir(this.folder, { recursive: true }).catch(noneIfMissing)
    return new Map(names?.map((name) => [name.replaceAll('\\', '/'), 0]))
  }

  async stamp() {
    return ''
  }
}

function noneIfMissing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT') throw error
}
