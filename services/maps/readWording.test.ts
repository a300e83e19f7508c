import { expect, test } from 'vitest'
import readWording from './readWording'

test('what nobody knows is written in English, and in the time of all', () => {
  const usual = { language: 'en', timeZone: 'UTC' }
  expect(readWording({ language: 'nonsense!', timeZone: 'Nowhere' })).toEqual(usual)
  expect(readWording({ language: 5, timeZone: '' })).toEqual(usual)
  const own = { language: 'de', timeZone: 'Europe/Berlin' }
  expect(readWording(own)).toEqual(own)
})
