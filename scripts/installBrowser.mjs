import { findBrowser, findFirefox } from './browser.mjs'
import installPackages from './installPackages.mjs'
import UserError from './UserError.mjs'

/** Makes sure that the tests have a browser. If none is installed, it installs Debian's package, if permitted. */
export default async function installBrowser() {
  // Without Firefox, one test file is skipped.
  if (!findFirefox()) await installPackages('a second browser', 'firefox-esr')
  // Older systems only have the full browser.
  for (const name of ['chromium-headless-shell', 'chromium']) {
    if (findBrowser()) return
    // The fonts are for Arabic text, which a minimal system can't display.
    await installPackages('a browser', name, 'fonts-noto-core')
  }
  if (findBrowser()) return
  throw new UserError(
    'The tests need a browser. Install Chromium, Chrome or Edge, or set BROWSER_PATH to the path of one, and try again.',
  )
}
