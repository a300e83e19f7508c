import { existsSync } from 'node:fs'
import { execute } from './execute.mjs'

/** Installs Debian packages if permitted, and returns whether that worked. */
export default async function installPackages(purpose, ...names) {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get') || (await apt('update')) !== 0) return false
  console.log(`Installing ${purpose} for the tests ...`)
  return (await apt('install', '--yes', '--no-install-recommends', ...names)) === 0
}

function apt(...args) {
  return execute(
    'apt-get',
    ['--quiet=2', '-o', 'Acquire::Retries=3', '-o', 'DPkg::Lock::Timeout=120', ...args],
    {
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      stdio: ['ignore', 'ignore', 'inherit'],
    },
  )
}
