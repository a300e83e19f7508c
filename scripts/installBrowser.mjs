import { existsSync } from 'node:fs'
import { findBrowser } from './browser.mjs'
import { execute } from './execute.mjs'
import Trouble from './Trouble.mjs'

/** Sees to a browser for the tests: one that is there, else Debian's, where we may install it. */
export default async function installBrowser() {
  if (findBrowser()) return
  if (process.getuid?.() === 0 && existsSync('/usr/bin/apt-get') && (await apt('update')) === 0) {
    console.log('Installing a browser for the tests ...')
    // The fonts are for Arabic texts, which a bare system can't show.
    await apt('install', '--yes', '--no-install-recommends', 'chromium', 'fonts-noto-core')
  }
  if (!findBrowser()) {
    throw new Trouble(
      'The tests need a browser. Install Chromium, Chrome or Edge, or name one in BROWSER_PATH, and try again.',
    )
  }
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
