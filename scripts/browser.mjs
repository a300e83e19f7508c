import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'

const names = [
  // Draws pages and no window around them: half the work.
  'chromium-headless-shell',
  'chrome-headless-shell',
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
]
const places = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
]

/** The browser that the tests drive: the one named in BROWSER_PATH, else one that is installed. */
export function findBrowser() {
  return process.env.BROWSER_PATH || findCommand(names) || places.find((place) => existsSync(place))
}

/** The other browser that people use, as Debian has it: some systems shut theirs off from the folders of tests. */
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
