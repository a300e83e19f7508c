import { randomBytes } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

export interface Account {
  username: string
  password: string
}

/** What whoever runs the services may change, in `settings.json` of the data folder. */
export default interface Settings {
  accounts: {
    /** May add, change and share items and edit features. */
    publisher: Account
    /** May look. */
    viewer: Account
  }
  /** Signs the tokens; a new one ends all of them. */
  tokenSecret: string
  /** Pages of other origins that may send credentials or get tokens, such as "https://maps.example.org". */
  trustedOrigins: string[]
  /**
   * A weather service to ask in place of the made-up weather: its address with the key and all else that it wants,
   * up to "?key=...&format=json". Pages never see it.
   */
  weatherService: string
}

export function settingsFile(folder: string): string {
  return join(folder, 'settings.json')
}

/** Reads the settings; what is missing gets a random value at first start. */
export function readSettings(folder: string | null): Settings {
  const file = folder && settingsFile(folder)
  const stored = file && existsSync(file) ? parse(file) : {}
  const settings: Settings = {
    accounts: {
      publisher: account('publisher', stored.accounts?.publisher),
      viewer: account('viewer', stored.accounts?.viewer),
    },
    tokenSecret: stored.tokenSecret || randomBytes(32).toString('hex'),
    trustedOrigins: stored.trustedOrigins ?? [],
    weatherService: stored.weatherService ?? '',
  }
  const text = JSON.stringify(settings, null, 2) + '\n'
  if (file && JSON.stringify(stored) !== JSON.stringify(settings)) {
    mkdirSync(folder, { recursive: true })
    // Half a file would keep the services from starting.
    writeFileSync(`${file}.new`, text, { mode: 0o600 })
    renameSync(`${file}.new`, file)
  }
  if (file) chmodSync(file, 0o600)
  return settings
}

function parse(file: string): Partial<Settings> {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    throw new Error(`The settings in ${file} can't be read: ${(error as Error).message}`)
  }
}

function account(username: string, stored?: Partial<Account>): Account {
  return {
    username: stored?.username || username,
    password: stored?.password || randomBytes(12).toString('base64url'),
  }
}
