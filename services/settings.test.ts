import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import createTestDatabase from '../tests/createTestDatabase'
import { openServer } from './database/openDatabase'
import { isPassword } from './portal/passwords'
import { readSettings, readSharedSettings, settingsFile } from './settings'

test.runIf(process.env.DATABASE_URL)('passwords in a shared database are replaced with hashes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'))
  const testDatabase = await createTestDatabase(process.env.DATABASE_URL!)
  const database = await openServer(testDatabase.url, [])
  try {
    const { accounts } = await readSharedSettings(database, folder)
    const firstPassword = JSON.parse(readFileSync(settingsFile(folder), 'utf8')).accounts.publisher.password
    expect(statSync(settingsFile(folder)).mode & 0o077).toBe(0)
    expect(await isPassword(firstPassword, accounts.publisher.password)).toBe(true)
    const stored = async () => JSON.stringify(await database.query('TABLE shared_settings'))
    expect(await stored()).not.toContain(firstPassword)

    // An administrator sets a new password, and several processes start with it.
    await database.query(
      `UPDATE shared_settings SET value = jsonb_set(value, '{publisher,password}', '"a new one"') WHERE name = 'accounts'`,
    )
    const results = await Promise.all([1, 2, 3].map(() => readSharedSettings(database, null)))
    for (const settings of results) expect(settings).toEqual(results[0])
    expect(await isPassword('a new one', results[0].accounts.publisher.password)).toBe(true)
    expect(results[0].accounts.viewer).toEqual(accounts.viewer)
    expect(await stored()).not.toContain('a new one')
  } finally {
    await database.close()
    await testDatabase.remove()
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
    const reports: string[] = []
    const unknown = { limits: { megabytes: 5 }, framingOrigin: framingOrigins }
    read(unknown)
    readSettings(folder, (text) => reports.push(text))
    expect(reports.join()).toMatch(/"megabytes".*"framingOrigin"/)
    expect(JSON.parse(readFileSync(settingsFile(folder), 'utf8'))).toMatchObject(unknown)

    writeFileSync(settingsFile(folder), '{\n"accounts": {"publisher": {"password": secret}}}')
    expect(() => readSettings(folder)).toThrow(/^((?!secret).)*: line 2 isn't valid JSON\.$/)
  } finally {
    rmSync(folder, { recursive: true })
  }
})
