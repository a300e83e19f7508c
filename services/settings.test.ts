import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import ownDatabase from '../tests/ownDatabase'
import { openServer } from './database/openDatabase'
import { isPassword } from './portal/passwords'
import { readSettings, readSharedSettings, settingsFile } from './settings'

test.runIf(process.env.DATABASE_URL)('passwords in a shared database are replaced with hashes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'))
  const own = await ownDatabase(process.env.DATABASE_URL!)
  const database = await openServer(own.address, [])
  try {
    const { accounts } = await readSharedSettings(database, folder)
    const first = JSON.parse(readFileSync(settingsFile(folder), 'utf8')).accounts.publisher.password
    expect(statSync(settingsFile(folder)).mode & 0o077).toBe(0)
    expect(await isPassword(first, accounts.publisher.password)).toBe(true)
    const stored = async () => JSON.stringify(await database.query('TABLE shared_settings'))
    expect(await stored()).not.toContain(first)

    // An administrator sets a new password, and several processes start with it.
    await database.query(
      `UPDATE shared_settings SET value = jsonb_set(value, '{publisher,password}', '"a new one"') WHERE name = 'accounts'`,
    )
    const read = await Promise.all([1, 2, 3].map(() => readSharedSettings(database, null)))
    for (const settings of read) expect(settings).toEqual(read[0])
    expect(await isPassword('a new one', read[0].accounts.publisher.password)).toBe(true)
    expect(read[0].accounts.viewer).toEqual(accounts.viewer)
    expect(await stored()).not.toContain('a new one')
  } finally {
    await database.close()
    await own.remove()
    rmSync(folder, { recursive: true })
  }
})

test('settings are normalized, and invalid or unknown ones are reported', () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'))
  const read = (settings: object) => {
    writeFileSync(settingsFile(folder), JSON.stringify(settings))
    return readSettings(folder)
  }
  try {
    const trustedOrigins = ['https://WWW.example.org/', 'http://localhost:80']
    const framingOrigins = ['https://*.example.org']
    const loadBalancers = ['127.0.0.1', '10.0.0.0/8', '::1']
    expect(read({ trustedOrigins, framingOrigins, loadBalancers })).toMatchObject({
      trustedOrigins: ['https://www.example.org', 'http://localhost'],
      framingOrigins,
      loadBalancers,
    })
    expect(readFileSync(settingsFile(folder), 'utf8')).toContain(trustedOrigins[0])
    expect(() => read({ framingOrigins: 'https://www.example.org' })).toThrow(
      '"framingOrigins" must be a list',
    )
    expect(() => read({ loadBalancers: ['balancer'] })).toThrow(`"balancer" in "loadBalancers" isn't an IP`)
    expect(() => read({ trustedOrigins: ['www.example.org'] })).toThrow(
      `"trustedOrigins" isn't a web address`,
    )
    expect(() => read({ limits: { attachmentsOfRecord: 'many' } })).toThrow('"attachmentsOfRecord"')
    expect(() => read({ accounts: { publisher: { password: 12345 } } })).toThrow('"password" in "publisher"')

    // A setting that is misspelled, or from another version, isn't lost.
    const told: string[] = []
    const unknown = { limits: { megabytes: 5 }, framingOrigin: framingOrigins }
    read(unknown)
    readSettings(folder, (text) => told.push(text))
    expect(told.join()).toMatch(/"megabytes".*"framingOrigin"/)
    expect(JSON.parse(readFileSync(settingsFile(folder), 'utf8'))).toMatchObject(unknown)

    writeFileSync(settingsFile(folder), '{\n"accounts": {"publisher": {"password": secret}}}')
    expect(() => readSettings(folder)).toThrow(/^((?!secret).)*: line 2 isn't valid JSON\.$/)
  } finally {
    rmSync(folder, { recursive: true })
  }
})
