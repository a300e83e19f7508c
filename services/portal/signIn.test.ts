import { afterAll, expect, test } from 'vitest'
import startPortal from './startPortal.fixture'

const { url: services, accounts, close } = await startPortal()
afterAll(close)
const { publisher, viewer } = accounts
const oauth = `${services}/portal/sharing/rest/oauth2`
const callback = `${services}/kesto/oauth-callback.html`
const client = { client_id: 'mapping-application', redirect_uri: callback }

function post(operation: string, parameters: Record<string, string>, cookie = ''): Promise<Response> {
  const body = new URLSearchParams(parameters)
  return fetch(`${oauth}/${operation}`, { method: 'POST', body, headers: { cookie }, redirect: 'manual' })
}

async function redirectOf(response: Promise<Response>): Promise<URL | null> {
  const location = (await response).headers.get('location')
  return location ? new URL(location) : null
}

const cookieOf = (response: Response) => response.headers.get('set-cookie')!.split(';')[0]

interface Device {
  cookie: string
  access_token: string
}

/** What the portal responds to a page that checks in the background who is signed in. */
async function authorizeSilently(cookie: string, overrides = {}): Promise<Record<string, string> | null> {
  const parameters = new URLSearchParams({ ...client, response_type: 'token', prompt: 'none', ...overrides })
  const response = fetch(`${oauth}/authorize?${parameters}`, { headers: { cookie }, redirect: 'manual' })
  const redirect = await redirectOf(response)
  return redirect && Object.fromEntries(new URLSearchParams(redirect.hash.slice(1)))
}

test.each([
  [callback, true],
  [`${services}/portal/apps/panelview/kesto/oauth-callback.html`, true],
  ['http://localhost:5173/kesto/oauth-callback.html', true],
  [`${callback}?next=https://elsewhere.example`, false],
  [`${services}/go/kesto/oauth-callback.html`, false],
  [`${services}/kesto/../go?to=//elsewhere.example/kesto/oauth-callback.html`, false],
  [`${services}/`, false],
  ['https://elsewhere.example/kesto/oauth-callback.html', false],
  ['not a URL', false],
])('tokens are only sent to known pages: %s', async (redirect, isKnown) => {
  const parameters = { ...client, ...viewer, response_type: 'token', redirect_uri: redirect }
  const location = await redirectOf(post('authorize', parameters))
  expect(location?.hash.includes('access_token') ?? false).toBe(isKnown)
  if (!isKnown) expect(location).toBeNull()
})

test.each([
  ['with the session cookie', ({ cookie }: Device) => post('signout', {}, cookie)],
  [
    'from another site, with a token instead of the cookie',
    ({ access_token }: Device) => post('signout', { token: access_token }),
  ],
])('signing out %s prevents new tokens on that device, but not on others', async (_, signOut) => {
  const signInDevice = async () => {
    const response = await post('authorize', { ...client, ...viewer, response_type: 'code' })
    const cookie = cookieOf(response)
    const code = new URL(response.headers.get('location')!).searchParams.get('code')!
    const tokenResponse = await post('token', { ...client, grant_type: 'authorization_code', code })
    const { refresh_token, access_token } = (await tokenResponse.json()) as Record<string, string>
    const renew = async () => {
      const form = { ...client, grant_type: 'refresh_token', refresh_token }
      return 'access_token' in ((await (await post('token', form)).json()) as object)
    }
    const isSignedIn = async () => 'access_token' in (await authorizeSilently(cookie))!
    return { cookie, access_token, checkTokens: () => Promise.all([renew(), isSignedIn()]) }
  }
  const [desktop, tablet] = [await signInDevice(), await signInDevice()]
  expect(await desktop.checkTokens()).toEqual([true, true])
  await signOut(desktop)
  expect(await desktop.checkTokens()).toEqual([false, false])
  expect(await tablet.checkTokens()).toEqual([true, true])
  // Access tokens keep working, so that current requests succeed.
  const self = `${services}/portal/sharing/rest/community/self?f=json&token=${desktop.access_token}`
  expect(await (await fetch(self)).json()).toMatchObject({ username: viewer.username })
})

test('a page signs out its own user, not someone who has signed in with the same browser since', async () => {
  const parameters = { ...client, response_type: 'token' }
  const first = await redirectOf(post('authorize', { ...parameters, ...viewer }))
  const token = new URLSearchParams(first!.hash.slice(1)).get('access_token')!
  const cookie = cookieOf(await post('authorize', { ...parameters, ...publisher }))
  const response = await post('signout', { token, redirect_uri: `${services}/portal/` }, cookie)
  expect(response.headers.get('set-cookie')).toBeNull()
  expect(await response.text()).toContain(`"userId":"${viewer.username}"`)
  expect(await authorizeSilently(cookie)).toMatchObject({ username: publisher.username })
})

test('a token that was issued to a page works only on that site', async () => {
  const redirect_uri = 'http://localhost:5173/kesto/oauth-callback.html'
  const location = await redirectOf(
    post('authorize', { ...client, ...viewer, response_type: 'token', redirect_uri }),
  )
  const token = new URLSearchParams(location!.hash.slice(1)).get('access_token')
  const getSelf = async (headers: Record<string, string>) =>
    (await fetch(`${services}/portal/sharing/rest/community/self?f=json&token=${token}`, { headers })).json()
  expect(await getSelf({ referer: 'http://localhost:5173/' })).toMatchObject({ username: viewer.username })
  for (const headers of [{}, { referer: 'https://elsewhere.example/' }] as Record<string, string>[])
    expect(await getSelf(headers)).toMatchObject({ error: { code: 498 } })
})

test('the portal recognizes users without asking them, until they sign out', async () => {
  expect(await authorizeSilently('')).toEqual({ error: 'login_required' })
  expect(await authorizeSilently('', { client_id: 'x' })).toMatchObject({ error: 'invalid_request' })
  expect(await authorizeSilently('', { redirect_uri: 'https://elsewhere.example/' })).toBeNull()

  const cookie = cookieOf(await post('authorize', { ...client, ...viewer, response_type: 'token' }))
  expect(await authorizeSilently(cookie)).toMatchObject({ username: viewer.username })
  const response = await post('signout', client, cookie)
  expect(response.headers.get('location')).toBe(callback)
  expect(response.headers.get('set-cookie')).toContain('Max-Age=0')
  expect(await authorizeSilently(cookieOf(response))).toEqual({ error: 'login_required' })
})
