import { expect, test } from 'vitest'
import { readSettings } from '../settings'
import { MemoryCounts } from '../stores/Counts'
import { hashPassword } from './passwords'
import Users from './Users'

const settings = readSettings(null)
const { publisher, viewer } = settings.accounts

test('wrong passwords lock out only the visitor who tried them', async () => {
  const users = new Users(settings, new MemoryCounts())
  const guesses = Array.from({ length: 30 }, (_, index) =>
    users.authenticate('viewer', `guess ${index}`, 'mallory'),
  )
  const results = await Promise.all(guesses)
  expect(results.filter((result) => result === 'wrong')).toHaveLength(10)
  expect(await users.authenticate('viewer', viewer.password, 'mallory')).toBe('tooMany')
  expect(await users.authenticate('viewer', viewer.password, 'vic')).toMatchObject({ key: 'viewer' })
})

test("a stored hash accepts its password, but isn't accepted as a password itself", async () => {
  const password = await hashPassword(publisher.password)
  const accounts = { ...settings.accounts, publisher: { ...publisher, password } }
  const users = new Users({ ...settings, accounts }, new MemoryCounts())
  expect(await users.authenticate('Publisher ', publisher.password)).toMatchObject({ key: 'publisher' })
  for (const wrong of [password, '', `${publisher.password} `])
    expect(await users.authenticate('publisher', wrong)).toBe('wrong')
  expect(await users.authenticate('nobody', publisher.password)).toBe('wrong')
})
