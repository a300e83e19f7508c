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

const defaultLimits: Limits = {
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

const emptyAccount: Account = { username: '', password: '' }
/** An example of each setting, to check types. */
const settingTypes: Required<Settings> = {
  accounts: { publisher: emptyAccount, viewer: emptyAccount },
  tokenSecret: '',
  trustedOrigins: [],
  weatherService: '',
  limits: defaultLimits,
  loadBalancers: [],
  callbacks: [],
  framingOrigins: [],
}

type Report = (text: string) => void

/** A setting can't be used. The message says why. */
export class SettingsNotUsable extends Error {
  override name = 'SettingsNotUsable'

  constructor(source: string, reason: string) {
    super(`The settings in ${source} can't be used: ${reason}`)
  }
}

export function settingsFile(folder: string): string {
  return join(folder, 'settings.json')
}

/** Reads the settings. Missing passwords and secrets are generated at the first start. */
export function readSettings(folder: string | null, report: Report = () => {}): Settings {
  const file = folder && settingsFile(folder)
  const stored = file && existsSync(file) ? validate(parse(file), file, report) : {}
  const settings = addDefaults(stored)
  const text = JSON.stringify(settings, null, 2) + '\n'
  if (file && JSON.stringify(stored) !== JSON.stringify(settings)) {
    mkdirSync(folder, { recursive: true })
    // A half-written file would keep the services from starting.
    writeFileSync(`${file}.new`, text, { mode: 0o600, flush: true })
    renameSync(`${file}.new`, file)
  }
  if (file) chmodSync(file, 0o600)
  return normalizeLists(settings, file || 'no file')
}

/**
 * The settings of all processes that share a database. The first process copies them there, from its folder if that has
 * any. The passwords stay in the folder, and the database gets their hashes.
 */
export async function readSharedSettings(
  database: Database,
  folder: string | null,
  report: Report = () => {},
): Promise<Settings> {
  const source = 'the table "shared_settings"'
  await database.transaction([
    { text: `SELECT pg_advisory_xact_lock(hashtext('settings'))` },
    { text: 'CREATE TABLE IF NOT EXISTS shared_settings (name text PRIMARY KEY, value jsonb NOT NULL)' },
  ])
  const read = async (reportUnknown?: Report) => {
    const rows = await database.query<{ name: string; value: unknown }>('TABLE shared_settings')
    return validate(Object.fromEntries(rows.map(({ name, value }) => [name, value])), source, reportUnknown)
  }
  const { accounts } = await read(report)
  if (!accounts) {
    const folderSettings = readSettings(folder, report)
    const entries = Object.entries({ ...folderSettings, accounts: await withHashes(folderSettings.accounts) })
    await database.transaction(
      entries.map(([name, value]) => ({
        text: 'INSERT INTO shared_settings VALUES ($1, $2) ON CONFLICT DO NOTHING',
        parameters: [name, JSON.stringify(value)],
      })),
    )
    if (folder) report(`The user names and passwords for signing in are in ${settingsFile(folder)}`)
  } else if (Object.values(accounts).some(({ password }) => !isHash(password))) {
    // Someone has set a new password. If several processes see it, the first one's hash is kept.
    await database.query(
      "UPDATE shared_settings SET value = $1 WHERE name = 'accounts' AND value = $2::jsonb",
      [JSON.stringify(await withHashes(accounts)), JSON.stringify(accounts)],
    )
  }
  return normalizeLists(addDefaults(await read()), source)
}

async function withHashes({ publisher, viewer }: Settings['accounts']): Promise<Settings['accounts']> {
  const withHash = async ({ username, password }: Account) => ({
    username,
    password: isHash(password) ? password : await hashPassword(password),
  })
  return { publisher: await withHash(publisher), viewer: await withHash(viewer) }
}

/** Unknown settings are kept, because another version may use them. */
function addDefaults(stored: Partial<Settings>): Settings {
  return {
    ...stored,
    accounts: {
      publisher: addAccountDefaults('publisher', stored.accounts?.publisher),
      viewer: addAccountDefaults('viewer', stored.accounts?.viewer),
    },
    tokenSecret: stored.tokenSecret || randomBytes(32).toString('hex'),
    trustedOrigins: stored.trustedOrigins ?? [],
    weatherService: stored.weatherService ?? '',
    limits: { ...defaultLimits, ...stored.limits },
  }
}

function parse(file: string): unknown {
  // This also removes the byte order mark that some editors on Windows add.
  const text = new TextDecoder().decode(readFileSync(file))
  try {
    return JSON.parse(text)
  } catch {
    // The original message quotes the text, which may contain a password, and this one is logged.
    throw new SettingsNotUsable(file, `line ${lineOfJSONError(text)} isn't valid JSON.`)
  }
}

const examples: Record<string, string> = {
  string: 'text, for example "..."',
  number: 'a number',
  list: 'a list, for example ["..."]',
  object: 'an object, for example {"...": ...}',
}

/** Rejects settings of the wrong type, and reports unknown names, which may be misspelled. */
function validate(stored: unknown, source: string, report: Report = () => {}): Partial<Settings> {
  const compare = (actual: unknown, expected: unknown, name: string) => {
    const type = typeOf(expected)
    const fits = type === 'number' ? Number(actual ?? -1) >= 0 : typeOf(actual) === type
    if (!fits) throw new SettingsNotUsable(source, `${name || 'the content'} must be ${examples[type]}.`)
    if (type !== 'object') return
    for (const [member, value] of Object.entries(actual as object)) {
      const expectedMember = new Map(Object.entries(expected as object)).get(member)
      if (expectedMember === undefined) report(`"${member}" in ${source} isn't a setting and is ignored.`)
      // A setting that is null counts as missing.
      else if (value !== null || name) compare(value, expectedMember, `"${member}"${name && ` in ${name}`}`)
    }
  }
  compare(stored, settingTypes, '')
  return stored as Partial<Settings>
}

function typeOf(value: unknown): string {
  return Array.isArray(value) ? 'list' : value === null ? 'null' : typeof value
}

/** What the entries of each list are, and how to normalize them. Invalid ones become empty. */
const listSettings = {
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
} satisfies Partial<Record<keyof Settings, [description: string, normalize: (text: string) => string]>>

function normalizeLists(settings: Settings, source: string): Settings {
  const normalized = Object.entries(listSettings).flatMap(([name, [description, normalize]]) => {
    const list = settings[name as keyof typeof listSettings]
    if (!list) return []
    const texts = list.map((text) => {
      const value = normalize(String(text))
      if (!value) throw new SettingsNotUsable(source, `"${text}" in "${name}" isn't ${description}.`)
      return value
    })
    return [[name, texts]]
  })
  return { ...settings, ...Object.fromEntries(normalized) }
}

/** The origin as browsers send it, without a path. For pages opened from a folder, browsers send "null". */
function originOf(text: string): string {
  if (text === 'null') return text
  const { origin = '', protocol = '' } = readURL(text) ?? {}
  return /^https?:$/.test(protocol) ? origin : ''
}

function addAccountDefaults(username: string, stored?: Partial<Account>): Account {
  return {
    username: stored?.username || username,
    password: stored?.password || randomBytes(12).toString('base64url'),
  }
}
