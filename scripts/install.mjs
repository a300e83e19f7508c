import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { execute, root } from './execute.mjs'
import UserError from './UserError.mjs'

/** Installs the project's packages, unless they are already installed. */
export default async function install() {
  if (isComplete()) return
  console.log('Installing packages ...')
  const args = ['ci', '--include=dev', '--include=optional', '--no-audit', '--no-fund', '--loglevel=error']
  // npm's cache is in the home folder, which many system users and containers don't have.
  try {
    mkdirSync(process.env.npm_config_cache ?? root, { recursive: true })
  } catch {
    args.push('--cache', 'node_modules/.cache/npm')
  }
  // npm passes its own path to the scripts that it runs.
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

/** Whether all packages in the lock file are installed in the right version, according to npm's own list. */
function isComplete() {
  const list = join(root, 'node_modules/.package-lock.json')
  if (!existsSync(list)) return false
  const [wanted, installed] = [join(root, 'package-lock.json'), list].map(
    (file) => JSON.parse(readFileSync(file, 'utf8')).packages,
  )
  return Object.entries(wanted).every(
    ([path, entry]) =>
      !path ||
      (entry.optional && !isForThisSystem(path, entry)) ||
      installed[path]?.version === entry.version,
  )
}

/** Whether this system needs an optional package. A folder that was copied or mounted in a container may lack it. */
function isForThisSystem(path, { os, cpu }) {
  const { platform, arch, report } = process
  if (!os?.includes(platform) || !cpu?.includes(arch)) return false
  // Alpine has its own C library. Check the package's name, because older npm versions drop `libc` from the lock file.
  const isAlpine = platform === 'linux' && !report.getReport().header.glibcVersionRuntime
  return path.includes('musl') === isAlpine
}
