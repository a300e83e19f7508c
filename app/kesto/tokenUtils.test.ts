import './testPage'
import config from 'corvane/config'
import IdentityManager from 'corvane/IdentityManager'
import cookie from 'toolkit/cookie'
import topic from 'toolkit/topic'
import { afterEach, beforeEach, expect, inject, test, vi } from 'vitest'
import tokenUtils from './tokenUtils'

const portalUrl = `${inject('services')}/portal`
const server = `${portalUrl}/sharing/rest`
const { username, password } = inject('accounts').publisher

beforeEach(() => {
  for (const method of ['error', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  tokenUtils.setPortalUrl(portalUrl)
})
afterEach(() => {
  tokenUtils.signOutAll()
  vi.restoreAllMocks()
})

async function requestToken(
  client: object = { client: 'referer', referer: location.origin },
): Promise<string> {
  const body = new URLSearchParams({ f: 'json', username, password, ...client })
  const response = await fetch(`${server}/generateToken`, { method: 'POST', body })
  return (await response.json()).token
}

test("a token from the page's URL signs its user in, if the portal knows it", async () => {
  tokenUtils.startup()
  const log: unknown[] = []
  const handles = [
    topic.subscribe('userSignIn', ({ userId }) => log.push(userId)),
    topic.subscribe('userSignOut', () => log.push('out')),
  ]
  await expect(tokenUtils.registerToken('a+b&f=html')).rejects.toThrow("isn't valid")
  expect(tokenUtils.userHaveSignInPortal(portalUrl)).toBe(false)
  const token = await requestToken()
  await tokenUtils.registerToken(token)
  expect(tokenUtils.getPortalCredential(`${portalUrl}/`)).toMatchObject({ userId: username, token })
  tokenUtils.signOutAll()
  expect(log).toEqual([username, 'out'])
  for (const handle of handles) handle.remove()

  tokenUtils.setPortalUrl(`${inject('services')}/switch/status:503/portal`)
  await expect(tokenUtils.registerToken(token)).rejects.toThrow('could not be verified')
})

test("a token's user is read from its credential, or else from the portal", async () => {
  const token = await requestToken()
  expect(await tokenUtils.getUserIdByToken(token, portalUrl)).toBe(username)
  IdentityManager.registerToken({ server, token: 'known', userId: 'somebody' })
  expect(await tokenUtils.getUserIdByToken('known', portalUrl)).toBe('somebody')
  await expect(tokenUtils.getUserIdByToken('', portalUrl)).rejects.toThrow('invalid parameters')
  await expect(tokenUtils.getUserIdByToken('wrong', portalUrl)).rejects.toThrow('fail to get userId by token')
})

const baseRecord = { server: portalUrl, referer: location.host, token: 'left', userId: 'somebody' }

test.each([
  ['is valid', { ...baseRecord, expires: `${Date.now() + 60000}` }, true, true],
  ['has expired', { ...baseRecord, expires: Date.now() - 1 }, false, false],
  ['has no expiration date', baseRecord, false, false],
  ['is for another page', { ...baseRecord, referer: 'example.com', expires: 0 }, false, true],
  ['is for another portal', { ...baseRecord, server: 'https://example.com', expires: 0 }, false, true],
  ['is damaged', '{"server', false, true],
])('whether a credential from a cookie is used if it %s', (_, record, isUsed, hasCookie) => {
  cookie.set('pfb_auth', typeof record === 'string' ? record : JSON.stringify(record), { path: '/' })
  const credential = tokenUtils.kvGetCredentialFromCookie(portalUrl)
  expect(credential?.token).toBe(isUsed ? 'left' : undefined)
  expect(cookie.get('pfb_auth') !== undefined).toBe(hasCookie)
  tokenUtils.removePfbAuthCookie()
  expect(cookie.get('pfb_auth')).toBeUndefined()
})

test('a portal is registered for signing in only once, with the last application ID', () => {
  expect(tokenUtils.registerOAuthInfo(portalUrl)).toBeNull()
  const first = tokenUtils.registerOAuthInfo(portalUrl, 'one')
  expect(tokenUtils.registerOAuthInfo(portalUrl, 'two')).toBe(first)
  expect(first).toMatchObject({ appId: 'two', popup: true, expiration: 20160 })
})

test('a portal whose web server has signed the user in returns a token', async () => {
  expect(await tokenUtils.isWebTierPortal(portalUrl)).toBe(false)
  const responses: Record<string, object> = {
    generateToken: { token: 'web', expires: Date.now() + 60000 },
    self: { username: 'somebody' },
  }
  const fetchSpy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (input) => {
    const name = /(\w+)(\?|$)/.exec(String(input instanceof Request ? input.url : input))![1]!
    return Response.json(responses[name] ?? {})
  })
  const { corsEnabledServers } = config.defaults.io
  corsEnabledServers.push(new URL(portalUrl).host)
  tokenUtils.addAuthorizedCrossOriginDomains([portalUrl])
  expect(await tokenUtils.isWebTierPortal(portalUrl)).toBe(true)
  expect(fetchSpy.mock.calls[0]![1] ?? fetchSpy.mock.calls[0]![0]).toMatchObject({ credentials: 'include' })
  expect(tokenUtils.getPortalCredential(portalUrl)).toMatchObject({ token: 'web', userId: 'somebody' })
  expect(tokenUtils.webTierPortalUrls).toEqual([portalUrl])
  expect(corsEnabledServers.filter((entry) => typeof entry === 'string')).toEqual([])
  tokenUtils._removePortalCredential(portalUrl)
  expect(IdentityManager.credentials).toEqual([])
})
