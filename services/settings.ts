import { randomBytes } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type Database from './database/Database'

export interface Account {
  username: string
  password: string
}

/** What whoever runs the services may change: in `settings.json` of the data folder, or in the shared database. */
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
  /** Addresses of load balancers or the like: what they say of who asks, and by which address, is believed. */
  loadBalancers?: string[]
}

export function settingsFile(folder: string): string {
  return join(folder, 'settings.json')
}

/** Reads the settings; what is missing gets a random value at first start. */
export function readSettings(folder: string | null): Settings {
  const file = folder && settingsFile(folder)
  const stored = storedIn(folder)
  const settings = complete(stored)
  const text = JSON.stringify(settings, null, 2) + '\n'
  if (file && JSON.stringify(stored) !== JSON.stringify(settings)) {
    mkdirSync(folder, { recursive: true })
    // Half a file would keep the services from starting.
    writeFileSync(`${file}.new`, text, { mode: 0o600, flush: true })
    renameSync(`${file}.new`, file)
  }
  if (file) chmodSync(file, 0o600)
  return settings
}

/**
 * The settings of all processes that share a database. The first one brings them, with those of its folder if it
 * has any.
 */
export async function readSharedSettings(database: Database, folder: string | null): Promise<Settings> {
  await database.transaction([
    { text: `SELECT pg_advisory_xact_lock(hashtext('settings'))` },
    { text: 'CREATE TABLE IF NOT EXISTS shared_settings (name text PRIMARY KEY, value jsonb NOT NULL)' },
    ...Object.entries(complete(storedIn(folder))).map(([name, value]) => ({
      text: 'INSERT INTO shared_settings VALUES ($1, $2) ON CONFLICT DO NOTHING',
      parameters: [name, JSON.stringify(value)],
    })),
  ])
  const rows = await database.query<{ name: string; value: unknown }>('TABLE shared_settings')
  return complete(Object.fromEntries(rows.map(({ name, value }) => [name, value])))
}

function complete(stored: Partial<Settings>): Settings {
  return {
    accounts: {
      publisher: account('publisher', stored.accounts?.publisher),
      viewer: account('viewer', stored.accounts?.viewer),
    },
    tokenSecret: stored.tokenSecret || randomBytes(32).toString('hex'),
    trustedOrigins: stored.trustedOrigins ?? [],
    weatherService: stored.weatherService ?? '',
    ...(stored.loadBalancers && { loadBalancers: stored.loadBalancers }),
  }
}

function storedIn(folder: string | null): Partial<Settings> {
  const file = folder && settingsFile(folder)
  return file && existsSync(file) ? parse(file) : {}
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
