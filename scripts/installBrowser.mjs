import { findBrowser, findFirefox } from './browser.mjs'
import installPackages from './installPackages.mjs'
import UserError from './UserError.mjs'

/** Sees to a browser for the tests: one that is there, else Debian's, where we may install it. */
export default async function installBrowser() {
  // Without it, one file of tests is left out.
  if (!findFirefox()) await installPackages('a second browser', 'firefox-esr')
  // Older systems only have the whole browser.
  for (const name of ['chromium-headless-shell', 'chromium']) {
    if (findBrowser()) return
    // The fonts are for Arabic texts, which a bare system can't show.
    await installPackages('a browser', name, 'fonts-noto-core')
  }
  if (findBrowser()) return
  throw new UserError(
    'The tests need a browser. Install Chromium, Chrome or Edge, or set BROWSER_PATH to the path of one, and try again.',
  )
}
