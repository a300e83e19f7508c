import { createHash, randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import rename from '../stores/rename'
import EmbeddedDatabase from './EmbeddedDatabase'

const modules = fileURLToPath(new URL('../../node_modules/', import.meta.url))
/** The folder for databases that are copied from here. */
export const cache = join(modules, '.cache/services')

/**
 * The path of an empty database. Creating one takes seconds, so it is cached under a name that depends on its packages.
 */
export default async function preparePlain(): Promise<string> {
  const hash = createHash('sha1')
  for (const name of ['pglite', 'pglite-postgis'])
    hash.update(await readFile(join(modules, '@electric-sql', name, 'package.json')))
  const ready = join(cache, `plain-${hash.digest('hex').slice(0, 12)}`)
  if (existsSync(ready)) return ready
  const unfinished = `${ready}.${randomBytes(4).toString('hex')}`
  await mkdir(cache, { recursive: true })
  const database = new EmbeddedDatabase(unfinished)
  try {
    await database.ready
    await database.close()
    await rename(unfinished, ready)
  } catch (error) {
    await database.close()
    await rm(unfinished, { recursive: true, force: true })
    // Another process may have been faster.
    if (!existsSync(ready)) throw error
  }
  return ready
}
