import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { execute, root } from './execute.mjs'
import UserError from './UserError.mjs'

const folder = join(root, 'services/database/tables')
const changedAt = (file) => statSync(file, { throwIfNoEntry: false })?.ctimeMs ?? Number.POSITIVE_INFINITY

/** Tables that start with a file of the user's own, if the table or the file has changed since the last build. */
const changedTables = readdirSync(folder)
  .map((name) => join(folder, name))
  .filter((table) => {
    const [, file] = /fromFile\([^,]+,\s*['"](.+?)['"]/.exec(readFileSync(table, 'utf8')) ?? []
    const builtAt = statSync(join(root, 'dist/index.html'), { throwIfNoEntry: false })?.ctimeMs ?? 0
    return file && [table, resolve(root, file)].some((path) => changedAt(path) > builtAt)
  })

/** Reports problems with these files before the user waits for a build. */
export default async function checkFiles() {
  const { register } = await import('tsx/esm/api')
  register()
  for (const file of changedTables)
    await import(pathToFileURL(file).href).catch((error) => {
      // The services report all other problems themselves, and continue without the table.
      if (error.name === 'TableNotUsable') throw new UserError(error.message)
    })
}

/** Like `checkFiles`, but in a separate process, because large files need a lot of memory. */
export async function checkFilesSeparately() {
  if (changedTables.length && (await execute(process.execPath, ['scripts/run.mjs', 'checkFiles'])) !== 0)
    process.exit(1)
}
