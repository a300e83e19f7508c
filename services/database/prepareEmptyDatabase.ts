import { createHash, randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import rename from '../stores/rename'
import EmbeddedDatabase from './EmbeddedDatabase'

const modules = fileURLToPath(new URL('../../node_modules/', import.meta.url))
/** The folder for databases that are copied from here. */
export const cacheFolder = join(modules, '.cache/services')

/**
 * The path of an empty database. Creating one takes seconds, so it is cached under a name that depends on its packages.
 */
export default async function prepareEmptyDatabase(): Promise<string> {
  const hash = createHash('sha1')
  for (const name of ['pglite', 'pglite-postgis'])
    hash.update(await readFile(join(modules, '@electric-sql', name, 'package.json')))
  const cached = join(cacheFolder, `plain-${hash.digest('hex').slice(0, 12)}`)
  if (existsSync(cached)) return cached
  const unfinished = `${cached}.${randomBytes(4).toString('hex')}`
  await mkdir(cacheFolder, { recursive: true })
  const database = new EmbeddedDatabase(unfinished)
  try {
    await database.ready
    await database.close()
    await rename(unfinished, cached)
  } catch (error) {
    await database.close()
    await rm(unfinished, { recursive: true, force: true })
    // Another process may have been faster.
    if (!existsSync(cached)) throw error
  }
  return cached
}
