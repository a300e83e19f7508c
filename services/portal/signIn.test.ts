import { afterAll, expect, test } from 'vitest'
import ownPortal from './ownPortal.fixture'

const { address: services, accounts, close } = await ownPortal()
afterAll(close)
const { publisher, viewer } = accounts
const oauth = `${services}/portal/sharing/rest/oauth2`
const callback = `${services}/kesto/oauth-callback.html`
const client = { client_id: 'mapping-application', redirect_uri: callback }

function post(operation: string, parameters: Record<string, string>, cookie = ''): Promise<Response> {
  const body = new URLSearchParams(parameters)
  return fetch(`${oauth}/${operation}`, { method: 'POST', body, headers: { cookie }, redirect: 'manual' })
}

async function leadsTo(asked: Promise<Response>): Promise<URL | null> {
  const location = (await asked).headers.get('location')
  return location ? new URL(location) : null
}

const cookieOf = (answer: Response) => answer.headers.get('set-cookie')!.split(';')[0]

interface Device {
  cookie: string
  access_token: string
}

/** What the portal responds to a page that checks in the background who is signed in. */
async function silently(cookie: string, more = {}): Promise<Record<string, string> | null> {
  const question = new URLSearchParams({ ...client, response_type: 'token', prompt: 'none', ...more })
  const answer = fetch(`${oauth}/authorize?${question}`, { headers: { cookie }, redirect: 'manual' })
  const address = await leadsTo(answer)
  return address && Object.fromEntries(new URLSearchParams(address.hash.slice(1)))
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
  const asked = { ...client, ...viewer, response_type: 'token', redirect_uri: redirect }
  const address = await leadsTo(post('authorize', asked))
  expect(address?.hash.includes('access_token') ?? false).toBe(isKnown)
  if (!isKnown) expect(address).toBeNull()
})

test.each([
  ['with the session cookie', ({ cookie }: Device) => post('signout', {}, cookie)],
  [
    'from another site, with a token instead of the cookie',
    ({ access_token }: Device) => post('signout', { token: access_token }),
  ],
])('signing out %s prevents new tokens on that device, but not on others', async (_, signOut) => {
  const device = async () => {
    const signedIn = await post('authorize', { ...client, ...viewer, response_type: 'code' })
    const cookie = cookieOf(signedIn)
    const code = new URL(signedIn.headers.get('location')!).searchParams.get('code')!
    const traded = await post('token', { ...client, grant_type: 'authorization_code', code })
    const { refresh_token, access_token } = (await traded.json()) as Record<string, string>
    const renew = async () => {
      const form = { ...client, grant_type: 'refresh_token', refresh_token }
      return 'access_token' in ((await (await post('token', form)).json()) as object)
    }
    const isKnown = async () => 'access_token' in (await silently(cookie))!
    return { cookie, access_token, holds: () => Promise.all([renew(), isKnown()]) }
  }
  const [desk, crew] = [await device(), await device()]
  expect(await desk.holds()).toEqual([true, true])
  await signOut(desk)
  expect(await desk.holds()).toEqual([false, false])
  expect(await crew.holds()).toEqual([true, true])
  // Access tokens keep working, so that current requests succeed.
  const self = `${services}/portal/sharing/rest/community/self?f=json&token=${desk.access_token}`
  expect(await (await fetch(self)).json()).toMatchObject({ username: viewer.username })
})

test('a page signs out its own user, not someone who has signed in with the same browser since', async () => {
  const asked = { ...client, response_type: 'token' }
  const first = await leadsTo(post('authorize', { ...asked, ...viewer }))
  const token = new URLSearchParams(first!.hash.slice(1)).get('access_token')!
  const cookie = cookieOf(await post('authorize', { ...asked, ...publisher }))
  const left = await post('signout', { token, redirect_uri: `${services}/portal/` }, cookie)
  expect(left.headers.get('set-cookie')).toBeNull()
  expect(await left.text()).toContain(`"userId":"${viewer.username}"`)
  expect(await silently(cookie)).toMatchObject({ username: publisher.username })
})

test('a token that was issued to a page works only on that site', async () => {
  const redirect_uri = 'http://localhost:5173/kesto/oauth-callback.html'
  const address = await leadsTo(
    post('authorize', { ...client, ...viewer, response_type: 'token', redirect_uri }),
  )
  const token = new URLSearchParams(address!.hash.slice(1)).get('access_token')
  const ask = async (headers: Record<string, string>) =>
    (await fetch(`${services}/portal/sharing/rest/community/self?f=json&token=${token}`, { headers })).json()
  expect(await ask({ referer: 'http://localhost:5173/' })).toMatchObject({ username: viewer.username })
  for (const headers of [{}, { referer: 'https://elsewhere.example/' }] as Record<string, string>[])
    expect(await ask(headers)).toMatchObject({ error: { code: 498 } })
})

test('the portal recognizes users without asking them, until they sign out', async () => {
  expect(await silently('')).toEqual({ error: 'login_required' })
  expect(await silently('', { client_id: 'x' })).toMatchObject({ error: 'invalid_request' })
  expect(await silently('', { redirect_uri: 'https://elsewhere.example/' })).toBeNull()

  const cookie = cookieOf(await post('authorize', { ...client, ...viewer, response_type: 'token' }))
  expect(await silently(cookie)).toMatchObject({ username: viewer.username })
  const left = await post('signout', client, cookie)
  expect(left.headers.get('location')).toBe(callback)
  expect(left.headers.get('set-cookie')).toContain('Max-Age=0')
  expect(await silently(cookieOf(left))).toEqual({ error: 'login_required' })
})
