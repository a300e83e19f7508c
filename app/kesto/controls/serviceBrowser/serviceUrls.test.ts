/*
 * Checks how typed URLs are completed, which URLs are worth opening when looking for a type of
 * service, and how the services directory is cut out of a longer URL.
 */
import { expect, test } from 'vitest'
import { mayContainServices, parseServiceUrl, servicesRootOf } from './serviceUrls'

// Cases without a protocol expect http, so they only pass if the test page itself has an http
// address.
test.for([
  ['https://x.org/a/rest/services', 'https://x.org/a/rest/services'],
  [' x.org/a/rest/services// ', 'http://x.org/a/rest/services'],
  ['x.org/a/rest/services/ /', 'http://x.org/a/rest/services'],
  ['HTTP://x.org/a/REST/Services/Parks', 'HTTP://x.org/a/REST/Services/Parks'],
  ['/server/rest/services/', `${location.origin}/server/rest/services`],
  ['//x.org/a/rest/services', `${location.protocol}//x.org/a/rest/services`],
  ['x.org/a/rest', null],
  ['//', null],
  ['', null],
  [undefined, null],
  [7, null],
] as const)('the URL %j is read as %j', ([typed, url]) => {
  expect(parseServiceUrl(typed)).toBe(url)
})

// A single name such as Parks may be a folder and passes. In City/Parks, the second part is taken
// as a type, which isn't supported.
test.for([
  ['/rest/services/', true],
  ['/rest/services/Parks', true],
  ['/rest/services/Parks/MapServer', true],
  ['/REST/Services/Parks/mapserver/', true],
  ['/rest/services/Parks/MapServer/0', true],
  ['/rest/services/City/Parks/MapServer/0', true],
  ['/rest/services/City/Parks', false],
  ['/rest/services/City/Parks/GPServer', false],
  ['/rest/services/Parks/MapServer?f=json', false],
  ['/rest/Parks', false],
] as const)('%s may lead to a map service: %s', ([path, isPossible]) => {
  // The type arrives as it was typed, so the callback has to ignore case.
  expect(mayContainServices(`http://x.org/a${path}`, (type) => type.toLowerCase() === 'mapserver')).toBe(
    isPossible,
  )
})

test('finds the services directory of a URL in any capitalization', () => {
  expect(servicesRootOf('http://x.org/a/REST/services/City')).toBe('http://x.org/a/REST/services')
})
