import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'

const names = [
  // Draws pages without a window, which halves the work.
  'chromium-headless-shell',
  'chrome-headless-shell',
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
]
const paths = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
]

/** The browser for the tests: the one in BROWSER_PATH, or else one that is installed. */
export function findBrowser() {
  return process.env.BROWSER_PATH || findCommand(names) || paths.find((file) => existsSync(file))
}

/** Only finds Debian's package of Firefox, because some other packages can't access the folders of the tests. */
export function findFirefox() {
  return findCommand(['firefox-esr'])
}

function findCommand(names) {
  const lookup = process.platform === 'win32' ? 'where' : 'which'
  for (const name of names) {
    try {
      return execFileSync(lookup, [name], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
        .split('\n')[0]
        .trim()
    } catch {}
  }
  return undefined
}
