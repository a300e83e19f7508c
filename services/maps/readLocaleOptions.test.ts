import { expect, test } from 'vitest'
import readLocaleOptions from './readLocaleOptions'

test('unknown languages and time zones are replaced by English and UTC', () => {
  const usual = { language: 'en', timeZone: 'UTC' }
  expect(readLocaleOptions({ language: 'nonsense!', timeZone: 'Nowhere' })).toEqual(usual)
  expect(readLocaleOptions({ language: 5, timeZone: '' })).toEqual(usual)
  const own = { language: 'de', timeZone: 'Europe/Berlin' }
  expect(readLocaleOptions(own)).toEqual(own)
})
