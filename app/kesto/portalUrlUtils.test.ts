import { expect, test } from 'vitest'
import portalUrlUtils, { deployContext } from './portalUrlUtils'

test.each([
  ['https://gis.example.com/portal/', 'https://gis.example.com/portal'],
  ['https://GIS.example.com/portal', 'https://gis.example.com/portal'],
  ['https://gis.example.com/portal/sharing/rest', 'https://gis.example.com/portal'],
  ['https://gis.example.com/portal/home/index.html?x=1', 'https://gis.example.com/portal'],
  ['  http://localhost:8080/  ', 'http://localhost:8080'],
  ['planning.maps.example.com', `${location.protocol}//planning.maps.example.com`],
  ['localhost:8080/portal', `${location.protocol}//localhost:8080/portal`],
  ['/portal/', `${location.origin}/portal`],
  ['javascript://%0aalert(1)', ''],
  ['', ''],
])('%s refers to the portal %s', (input, standard) => {
  expect(portalUrlUtils.getStandardPortalUrl(input)).toBe(standard)
})

test.each([
  ['/portal/apps/view/index.html', '/portal/'],
  ['/apps/view', '/'],
  ['/a/b/apps/', '/a/b/'],
  ['/a/home/apps/x', '/a/'],
  ['/elsewhere/index.html', '/'],
])('a page at %s belongs to the portal at %s', (path, context) => {
  expect(deployContext(path)).toBe(context)
})

test.each([
  ['http://GIS.example.com/server/rest', true],
  ['gis.example.com/portal', true],
  ['/\\gis.example.com/p', true],
  ['/\t/gis.example.com', true],
  ['/\\other.example/gis.example.com', false],
  ['https://gis.example.com.other.example', false],
  ['https://gis.example.com@other.example', false],
  ['https://gis.example.com:8443', false],
  ['/gis.example.com', false],
  ['', false],
])('whether %j is the server gis.example.com: %s', (url, isSame) => {
  expect(portalUrlUtils.isSameServer(url, 'https://gis.example.com/portal')).toBe(isSame)
})

test('a portal is the same with http and https, and an empty URL is never the same server', () => {
  const { isSameServer, isSamePortalUrl, getServerByUrl, isOnline } = portalUrlUtils
  expect(isSameServer('', '')).toBe(false)
  expect(isSamePortalUrl('http://gis.example.com/portal', 'https://gis.example.com/portal/')).toBe(true)
  expect(getServerByUrl('')).toBe('')
  expect(isOnline('https://city.maps.orlune.com')).toBe(true)
  expect(isOnline('https://notorlune.com')).toBe(false)
})
