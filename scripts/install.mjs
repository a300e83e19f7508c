import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { execute, root } from './execute.mjs'
import UserError from './UserError.mjs'

/** Installs the packages that the project names, unless they are there already. */
export default async function install() {
  if (isComplete()) return
  console.log('Installing packages ...')
  const args = ['ci', '--include=dev', '--include=optional', '--no-audit', '--no-fund', '--loglevel=error']
  // npm names itself to the scripts that it runs.
  const npm = process.env.npm_execpath
  const code = npm
    ? await execute(process.execPath, [npm, ...args])
    : await execute('npm', args, { shell: process.platform === 'win32' })
  if (code !== 0) {
    throw new UserError(
      'The packages could not be installed. See the npm errors above, check your connection and try again.',
    )
  }
}

/** Whether each package of the lock file is installed in its version; npm keeps a list of what it installed. */
function isComplete() {
  const list = join(root, 'node_modules/.package-lock.json')
  if (!existsSync(list)) return false
  const [wanted, installed] = [join(root, 'package-lock.json'), list].map(
    (file) => JSON.parse(readFileSync(file, 'utf8')).packages,
  )
  return Object.entries(wanted).every(
    ([path, entry]) =>
      !path || (entry.optional && !isForHere(path, entry)) || installed[path]?.version === entry.version,
  )
}

/** Whether this system needs an optional package: a folder that was copied, or lent to a container, may lack it. */
function isForHere(path, { os, cpu }) {
  const { platform, arch, report } = process
  if (!os?.includes(platform) || !cpu?.includes(arch)) return false
  // Alpine has a C library of its own. The name tells whose a package is: older npm drops `libc` from the lock file.
  const isAlpine = platform === 'linux' && !report.getReport().header.glibcVersionRuntime
  return path.includes('musl') === isAlpine
}
