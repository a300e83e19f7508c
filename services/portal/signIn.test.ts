import { afterAll, expect, test } from 'vitest'
import ownPortal from './ownPortal.fixture'

const { address: services, accounts, close } = await ownPortal()
afterAll(close)
const { viewer } = accounts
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

test.each([
  [callback, true],
  [`${services}/portal/apps/panelview/kesto/oauth-callback.html`, true],
  ['http://localhost:5173/kesto/oauth-callback.html', true],
  [`${callback}?next=https://elsewhere.example`, false],
  [`${services}/go/kesto/oauth-callback.html`, false],
  [`${services}/kesto/../go?to=//elsewhere.example/kesto/oauth-callback.html`, false],
  [`${services}/`, false],
  ['https://elsewhere.example/kesto/oauth-callback.html', false],
  ['not an address', false],
])('a token goes to known pages alone: %s', async (redirect, isKnown) => {
  const asked = { ...client, ...viewer, response_type: 'token', redirect_uri: redirect }
  const address = await leadsTo(post('authorize', asked))
  expect(address?.hash.includes('access_token') ?? false).toBe(isKnown)
  if (!isKnown) expect(address).toBeNull()
})

test.each([
  ['by the session', (cookie: string) => post('signout', {}, cookie)],
  [
    'from a page of another site, which has a token and no cookie',
    async () => {
      const address = await leadsTo(post('authorize', { ...client, ...viewer, response_type: 'token' }))
      return post('signout', { token: new URLSearchParams(address!.hash.slice(1)).get('access_token')! })
    },
  ],
])('signing out %s ends what would get new tokens', async (_, signOut) => {
  const signedIn = await post('authorize', { ...client, ...viewer, response_type: 'code' })
  const cookie = signedIn.headers.get('set-cookie')!.split(';')[0]
  const code = new URL(signedIn.headers.get('location')!).searchParams.get('code')!
  const traded = await post('token', { ...client, grant_type: 'authorization_code', code })
  const { refresh_token, access_token } = (await traded.json()) as Record<string, string>
  const renew = async () => {
    const form = { ...client, grant_type: 'refresh_token', refresh_token }
    return (await post('token', form)).json()
  }
  const recognise = async () => {
    const question = new URLSearchParams({ ...client, response_type: 'token', prompt: 'none' })
    const asked = fetch(`${oauth}/authorize?${question}`, { headers: { cookie }, redirect: 'manual' })
    return (await leadsTo(asked))!.hash
  }
  expect(await renew()).toHaveProperty('access_token')
  expect(await recognise()).toContain('access_token')

  await signOut(cookie)
  expect(await renew()).toHaveProperty('error')
  expect(await recognise()).toBe('#error=login_required')
  // Whoever works with the same account isn't disturbed.
  const self = `${services}/portal/sharing/rest/community/self?f=json&token=${access_token}`
  expect(await (await fetch(self)).json()).toMatchObject({ username: viewer.username })
})

test('the portal knows a user without asking, until that one signs out', async () => {
  const asked = { ...client, response_type: 'token' }
  const silently = async (cookie: string, more = {}) => {
    const question = new URLSearchParams({ ...asked, prompt: 'none', ...more })
    const answer = fetch(`${oauth}/authorize?${question}`, { headers: { cookie }, redirect: 'manual' })
    const address = await leadsTo(answer)
    return address && Object.fromEntries(new URLSearchParams(address.hash.slice(1)))
  }
  const cookieOf = (answer: Response) => answer.headers.get('set-cookie')!.split(';')[0]

  expect(await silently('')).toEqual({ error: 'login_required' })
  expect(await silently('', { client_id: 'x' })).toMatchObject({ error: 'invalid_request' })
  expect(await silently('', { redirect_uri: 'https://elsewhere.example/' })).toBeNull()

  const cookie = cookieOf(await post('authorize', { ...asked, ...viewer }))
  expect(await silently(cookie)).toMatchObject({ username: viewer.username })
  const left = await post('signout', client, cookie)
  expect(left.headers.get('location')).toBe(callback)
  expect(left.headers.get('set-cookie')).toContain('Max-Age=0')
  expect(await silently(cookieOf(left))).toEqual({ error: 'login_required' })
})
