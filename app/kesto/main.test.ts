import './testPage'
import { expect, test, vi } from 'vitest'
import { beforeRequest, parseQuery } from './main'

test('URL parameters are split at the first =, and repeated ones become a list', () => {
  expect(parseQuery('?config=x=y&id=a%20b+c&layer=1&layer=2&flag&bad=%zz')).toEqual({
    config: 'x=y',
    id: 'a b+c',
    layer: ['1', '2'],
    flag: '',
    bad: '%zz',
  })
  expect(parseQuery('')).toEqual({})
})

const related = 'queryRelatedRecords?f=json'

test.each([
  ['http://host/a', true, '//host/a'],
  ['HTTPS://host/a', true, '//host/a'],
  ['http://host/a', false, 'http://host/a'],
  [
    `http://host/s/rest/services/A/FeatureServer/0/${related}`,
    false,
    `http://host/s/rest/services/A/MapServer/0/${related}`,
  ],
  [
    `http://host/x/s/rest/services/A/FeatureServer/0/${related}`,
    false,
    `http://host/x/s/rest/services/A/FeatureServer/0/${related}`,
  ],
])('a request to %s (from a secure page: %s) goes to %s', (url, secure, expected) => {
  expect(beforeRequest({ url }, secure).url).toBe(expected)
})

test('print requests have a longer timeout', () => {
  expect(beforeRequest({ url: 'a', content: { printFlag: true } }).timeout).toBe(300000)
  expect(beforeRequest({ url: 'a', content: {} }).timeout).toBeUndefined()
})

test.each([
  ['Enter', 229, false],
  ['Escape', 229, false],
  ['Unidentified', 229, true],
  ['Enter', 13, true],
])('the key %s with the code %i reaches the page: %s', (key, keyCode, isReceived) => {
  const listener = vi.fn()
  document.body.addEventListener('keydown', listener)
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key, keyCode, bubbles: true }))
  document.body.removeEventListener('keydown', listener)
  expect(listener).toHaveBeenCalledTimes(Number(isReceived))
})
