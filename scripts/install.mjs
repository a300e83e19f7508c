import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { execute, root } from './execute.mjs'
import Trouble from './Trouble.mjs'

/** Installs the packages that the project names, unless they are there already. */
export default async function install() {
  if (isComplete()) return
  console.log('Installing packages ...')
  const args = ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error']
  // npm names itself to the scripts that it runs.
  const npm = process.env.npm_execpath
  const code = npm
    ? await execute(process.execPath, [npm, ...args])
    : await execute('npm', args, { shell: process.platform === 'win32' })
  if (code !== 0) {
    throw new Trouble(
      'The packages could not be installed: npm says why above. Check the connection and try again.',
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
  if (!Object.keys(installed).every((path) => runsHere(wanted[path] ?? {}))) return false
  return Object.entries(wanted).every(
    // Optional are those for other systems.
    ([path, { version, optional }]) => !path || optional || installed[path]?.version === version,
  )
}

/** Whether a package is for this system: a folder that was copied, or is lent to a container, may bring another's. */
function runsHere({ os, cpu, libc }) {
  const { platform, arch, report } = process
  // Alpine has a C library of its own.
  const library = () => (report.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl')
  return (!os || os.includes(platform)) && (!cpu || cpu.includes(arch)) && (!libc || libc.includes(library()))
}
