import { randomBytes } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { isIP } from 'node:net'
import { join } from 'node:path'
import lineOfJSONError from '../rules/texts/lineOfJSONError'
import type Database from './database/Database'
import { hashPassword, isHash } from './portal/passwords'
import readURL from './readURL'

export interface Account {
  username: string
  /** In a shared database, its hash. */
  password: string
}

/** How much users can add to layers. */
export interface Limits {
  megabytesOfAttachment: number
  attachmentsOfRecord: number
  /** The limit for the tables of layers that anyone can edit, and for attachments from users without an account. */
  megabytesWithoutAccount: number
}

const usualLimits: Limits = {
  megabytesOfAttachment: 50,
  attachmentsOfRecord: 100,
  megabytesWithoutAccount: 2000,
}

/** What administrators can change, in `settings.json` of the data folder or in the shared database. */
export default interface Settings {
  accounts: {
    /** Can add, change, and share items, and edit features. */
    publisher: Account
    /** Can only view. */
    viewer: Account
  }
  /** Signs the tokens. Changing it invalidates all of them. */
  tokenSecret: string
  /** Other origins whose pages can send credentials and get tokens, such as "https://maps.example.org". */
  trustedOrigins: string[]
  /**
   * A weather service to use instead of the made-up weather: its URL with the key and all other parameters, such as
   * "?key=...&format=json". Pages never see it.
   */
  weatherService: string
  limits: Limits
  /**
   * Addresses of load balancers and proxies. The services trust what they say about the visitor and the original URL.
   */
  loadBalancers?: string[]
  /** Pages that can be opened after signing in, besides the application's own at the root of each trusted origin. */
  callbacks?: string[]
  /** Origins whose pages can frame the application and its builder. Without it, any page can frame the application. */
  framingOrigins?: string[]
}

const nobody: Account = { username: '', password: '' }
/** An example of each setting, to check types. */
const kinds: Required<Settings> = {
  accounts: { publisher: nobody, viewer: nobody },
  tokenSecret: '',
  trustedOrigins: [],
  weatherService: '',
  limits: usualLimits,
  loadBalancers: [],
  callbacks: [],
  framingOrigins: [],
}

type Tell = (text: string) => void

/** A setting can't be used. The message says why. */
export class SettingsUnfit extends Error {
  override name = 'SettingsUnfit'

  constructor(place: string, reason: string) {
    super(`The settings in ${place} can't be used: ${reason}`)
  }
}

export function settingsFile(folder: string): string {
  return join(folder, 'settings.json')
}

/** Reads the settings. Missing passwords and secrets are generated at the first start. */
export function readSettings(folder: string | null, tell: Tell = () => {}): Settings {
  const file = folder && settingsFile(folder)
  const stored = file && existsSync(file) ? understood(parse(file), file, tell) : {}
  const settings = complete(stored)
  const text = JSON.stringify(settings, null, 2) + '\n'
  if (file && JSON.stringify(stored) !== JSON.stringify(settings)) {
    mkdirSync(folder, { recursive: true })
    // A half-written file would keep the services from starting.
    writeFileSync(`${file}.new`, text, { mode: 0o600, flush: true })
    renameSync(`${file}.new`, file)
  }
  if (file) chmodSync(file, 0o600)
  return checked(settings, file || 'no file')
}

/**
 * The settings of all processes that share a database. The first process copies them there, from its folder if that has
 * any. The passwords stay in the folder, and the database gets their hashes.
 */
export async function readSharedSettings(
  database: Database,
  folder: string | null,
  tell: Tell = () => {},
): Promise<Settings> {
  const place = 'the table "shared_settings"'
  await database.transaction([
    { text: `SELECT pg_advisory_xact_lock(hashtext('settings'))` },
    { text: 'CREATE TABLE IF NOT EXISTS shared_settings (name text PRIMARY KEY, value jsonb NOT NULL)' },
  ])
  const read = async (tellOfIt?: Tell) => {
    const rows = await database.query<{ name: string; value: unknown }>('TABLE shared_settings')
    return understood(Object.fromEntries(rows.map(({ name, value }) => [name, value])), place, tellOfIt)
  }
  const { accounts } = await read(tell)
  if (!accounts) {
    const own = readSettings(folder, tell)
    const brought = Object.entries({ ...own, accounts: await withHashes(own.accounts) })
    await database.transaction(
      brought.map(([name, value]) => ({
        text: 'INSERT INTO shared_settings VALUES ($1, $2) ON CONFLICT DO NOTHING',
        parameters: [name, JSON.stringify(value)],
      })),
    )
    if (folder) tell(`The user names and passwords for signing in are in ${settingsFile(folder)}`)
  } else if (Object.values(accounts).some(({ password }) => !isHash(password))) {
    // Someone has set a new password. If several processes see it, the first one's hash is kept.
    await database.query(
      "UPDATE shared_settings SET value = $1 WHERE name = 'accounts' AND value = $2::jsonb",
      [JSON.stringify(await withHashes(accounts)), JSON.stringify(accounts)],
    )
  }
  return checked(complete(await read()), place)
}

async function withHashes({ publisher, viewer }: Settings['accounts']): Promise<Settings['accounts']> {
  const hashed = async ({ username, password }: Account) => ({
    username,
    password: isHash(password) ? password : await hashPassword(password),
  })
  return { publisher: await hashed(publisher), viewer: await hashed(viewer) }
}

/** Unknown settings are kept, because another version may use them. */
function complete(stored: Partial<Settings>): Settings {
  return {
    ...stored,
    accounts: {
      publisher: account('publisher', stored.accounts?.publisher),
      viewer: account('viewer', stored.accounts?.viewer),
    },
    tokenSecret: stored.tokenSecret || randomBytes(32).toString('hex'),
    trustedOrigins: stored.trustedOrigins ?? [],
    weatherService: stored.weatherService ?? '',
    limits: { ...usualLimits, ...stored.limits },
  }
}

function parse(file: string): unknown {
  // This also removes the byte order mark that some editors on Windows add.
  const text = new TextDecoder().decode(readFileSync(file))
  try {
    return JSON.parse(text)
  } catch {
    // The original message quotes the text, which may contain a password, and this one is logged.
    throw new SettingsUnfit(file, `line ${lineOfJSONError(text)} isn't valid JSON.`)
  }
}

const examples: Record<string, string> = {
  string: 'text, for example "..."',
  number: 'a number',
  list: 'a list, for example ["..."]',
  object: 'an object, for example {"...": ...}',
}

/** Rejects settings of the wrong type, and reports unknown names, which may be misspelled. */
function understood(stored: unknown, place: string, tell: Tell = () => {}): Partial<Settings> {
  const compare = (given: unknown, kind: unknown, name: string) => {
    const type = typeOf(kind)
    const fits = type === 'number' ? Number(given ?? -1) >= 0 : typeOf(given) === type
    if (!fits) throw new SettingsUnfit(place, `${name || 'the content'} must be ${examples[type]}.`)
    if (type !== 'object') return
    for (const [member, value] of Object.entries(given as object)) {
      const known = new Map(Object.entries(kind as object)).get(member)
      if (known === undefined) tell(`"${member}" in ${place} isn't a setting and is ignored.`)
      // A setting that is null counts as missing.
      else if (value !== null || name) compare(value, known, `"${member}"${name && ` in ${name}`}`)
    }
  }
  compare(stored, kinds, '')
  return stored as Partial<Settings>
}

function typeOf(value: unknown): string {
  return Array.isArray(value) ? 'list' : value === null ? 'null' : typeof value
}

/** What the entries of each list are, and how to normalize them. Invalid ones become empty. */
const lists = {
  trustedOrigins: ['a web address', originOf],
  // Like browsers, accept a wildcard as the first part of the host name.
  framingOrigins: [
    'a web address',
    (text) =>
      text.includes('//*.') ? originOf(text.replace('*.', '')).replace('//', '//*.') : originOf(text),
  ],
  callbacks: ['a web address', (text) => originOf(text) && text],
  loadBalancers: [
    'an IP address',
    (text) =>
      /^(loopback|linklocal|uniquelocal)$/.test(text) || isIP(text.replace(/\/[\d.]+$/, '')) ? text : '',
  ],
} satisfies Partial<Record<keyof Settings, [what: string, read: (text: string) => string]>>

function checked(settings: Settings, place: string): Settings {
  const read = Object.entries(lists).flatMap(([name, [what, readText]]) => {
    const list = settings[name as keyof typeof lists]
    if (!list) return []
    const texts = list.map((text) => {
      const value = readText(String(text))
      if (!value) throw new SettingsUnfit(place, `"${text}" in "${name}" isn't ${what}.`)
      return value
    })
    return [[name, texts]]
  })
  return { ...settings, ...Object.fromEntries(read) }
}

/** The origin as browsers send it, without a path. For pages opened from a folder, browsers send "null". */
function originOf(text: string): string {
  if (text === 'null') return text
  const { origin = '', protocol = '' } = readURL(text) ?? {}
  return /^https?:$/.test(protocol) ? origin : ''
}

function account(username: string, stored?: Partial<Account>): Account {
  return {
    username: stored?.username || username,
    password: stored?.password || randomBytes(12).toString('base64url'),
  }
}
