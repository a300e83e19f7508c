import { createHash } from 'node:crypto'
import { expect, inject, test } from 'vitest'

const services = inject('services')
const { publisher, viewer } = inject('accounts')
const portal = `${services}/portal/sharing/rest`
const callback = `${services}/kesto/oauth-callback.html`

// biome-ignore lint/suspicious/noExplicitAny: the tests check the contents themselves
type Answer = Record<string, any>

test('a token gives access to what its user may see, and only from the site that it was issued to', async () => {
  const wrong = await post('/generateToken', { username: publisher.username, password: 'guess' })
  expect(wrong).toMatchObject({ error: { code: 400 } })
  expect(wrong.token).toBeUndefined()
  expect(await get('/generateToken')).toEqual({})

  const { token, expires } = await post('/generateToken', { ...viewer, expiration: '5' })
  expect(expires - Date.now()).toBeGreaterThan(290_000)
  expect(expires - Date.now()).toBeLessThan(310_000)
  expect((await get('/portals/self', { token })).user).toMatchObject({ username: viewer.username })
  expect((await get('/portals/self')).user).toBeUndefined()
  expect(await get('/community/self')).toMatchObject({ error: { code: 499 } })

  const [content, signature] = token.split('.')
  const forged = Buffer.from(content, 'base64url').toString().replace(viewer.username, publisher.username)
  for (const bad of ['x', `${Buffer.from(forged).toString('base64url')}.${signature}`]) {
    expect(await get('/portals/self', { token: bad })).toMatchObject({ error: { code: 498 } })
  }

  const bound = await post('/generateToken', { ...viewer, referer: 'https://maps.example' })
  const self = (referer: string) => get('/community/self', { token: bound.token }, { referer })
  expect(await self('https://maps.example/page?a=b')).toMatchObject({ username: viewer.username })
  expect(await self('https://elsewhere.example/')).toMatchObject({ error: { code: 498 } })
})

test('items can be added, shared, changed, and deleted, and every step checks permissions', async () => {
  const own = `/content/users/${publisher.username}`
  const { token } = await post('/generateToken', { ...publisher })
  const other = (await post('/generateToken', { ...viewer })).token
  const text = JSON.stringify({
    operationalLayers: [{ url: `${services}/server/rest/services/World/MapServer` }],
  })
  const fields = { title: 'Bicycle Racks', type: 'Web Map', tags: 'city, bicycles', text }

  expect(await post(`${own}/addItem`, fields)).toMatchObject({ error: { code: 499 } })
  expect(await post(`${own}/addItem`, { ...fields, token: other })).toMatchObject({ error: { code: 403 } })
  const forViewer = await post(`/content/users/${viewer.username}/addItem`, { ...fields, token: other })
  expect(forViewer).toMatchObject({ error: { code: 403 } })

  const { id } = await post(`${own}/addItem`, { ...fields, token })
  expect(await get(`/content/items/${id}`)).toMatchObject({ error: { code: 499 } })
  expect(await get(`/content/items/${id}`, { token: other })).toMatchObject({ error: { code: 403 } })
  expect((await get('/search', { q: 'title:"bicycle racks"' })).total).toBe(0)
  expect((await get('/search', { q: 'bicycle', token })).results[0]).toMatchObject({
    id,
    tags: ['city', 'bicycles'],
  })
  expect(await get(`/content/items/${id}/data`, { token })).toEqual(JSON.parse(text))

  await post(`${own}/items/${id}/share`, { groups: 'planning,nowhere', token })
  expect(await get(`/content/items/${id}`, { token: other })).toMatchObject({ access: 'shared' })
  await post(`${own}/items/${id}/share`, { everyone: 'true', token })
  expect((await get('/search', { q: 'title:"bicycle racks" AND access:public' })).total).toBe(1)

  expect(await post(`${own}/items/${id}/update`, { title: 'Mine', token: other })).toMatchObject({
    error: { code: 403 },
  })
  await post(`${own}/items/${id}/update`, { title: 'Racks', token })
  expect(await get(`/content/items/${id}`)).toMatchObject({ title: 'Racks', tags: ['city', 'bicycles'] })
  expect(await post(`${own}/items/${id}/delete`, { token: other })).toMatchObject({ error: { code: 403 } })
  expect(await post(`${own}/items/${id}/delete`, { token })).toMatchObject({ success: true })
  expect(await get(`/content/items/${id}`)).toMatchObject({ error: { code: 404 } })
})

test("the basemap gallery's queries find all basemaps, sorted and page by page", async () => {
  const { basemapGalleryGroupQuery, defaultBasemap } = await get('/portals/self')
  const [group] = (await get('/community/groups', { q: basemapGalleryGroupQuery })).results
  const q = `group:${group.id} AND type:"web map"`
  const { results, total } = await get('/search', { q, sortField: 'name', sortOrder: 'desc', num: '50' })
  const titles = results.map(({ title }: Answer) => title)
  expect(total).toBeGreaterThan(2)
  expect(titles).toEqual([...titles].sort().reverse())
  expect(titles).toContain(defaultBasemap.title)

  const pages = [await get('/search', { q, num: '2' })]
  while (pages.at(-1)!.nextStart > 0) {
    pages.push(await get('/search', { q, num: '2', start: String(pages.at(-1)!.nextStart) }))
  }
  expect(new Set(pages.flatMap((page) => page.results.map(({ id }: Answer) => id))).size).toBe(total)
})

test('services are found as items, by type and by location', async () => {
  const q = 'type:"Feature Service" access:public'
  const { results } = await get('/search', { q })
  expect(results.length).toBeGreaterThan(3)
  // Other tests publish and delete services at the same time, so look up one that stays.
  const [{ url }] = (await get('/search', { q: `${q} id:world-feature-service` })).results
  expect((await (await fetch(`${url}?f=json`)).json()) as Answer).toHaveProperty('layers')
  const places = async (bbox: string) => (await get('/search', { q: 'id:united-states', bbox })).total
  expect([await places('-100,30,-90,40'), await places('10,50,11,51')]).toEqual([1, 0])
})

test.each([
  ['nn-NO', '', 'Logg inn'],
  ['', 'fr;q=0.3, pt-AO, en;q=0.5', 'Iniciar sessão'],
  ['', 'xx, zh-MO;q=0.9', '登入'],
  ['', '*', 'Sign in'],
  ['he-il', 'de', 'dir="rtl"'],
])('the sign-in page uses the language of the user: %s %s', async (locale, accepted, text) => {
  const question = new URLSearchParams({
    client_id: 'mapping-application',
    response_type: 'token',
    redirect_uri: callback,
    ...(locale && { locale }),
  })
  const page = await fetch(`${portal}/oauth2/authorize?${question}`, {
    headers: { 'accept-language': accepted },
  })
  expect(await page.text()).toContain(text)
})

test('signing in redirects to the application and nowhere else', async () => {
  const asked = {
    client_id: 'mapping-application',
    response_type: 'token',
    redirect_uri: callback,
    state: 'a b&c',
  }
  const page = await authorize('GET', asked)
  expect(await page.text()).toContain('autocomplete="current-password"')

  const failed = await authorize('POST', { ...asked, username: viewer.username, password: '<b>' })
  expect([failed.status, failed.headers.get('location')]).toEqual([200, null])

  const done = await authorize('POST', { ...asked, ...viewer })
  const [address, fragment] = done.headers.get('location')!.split('#')
  const answer = Object.fromEntries(new URLSearchParams(fragment))
  expect(address).toBe(callback)
  expect(answer).toMatchObject({ username: viewer.username, state: 'a b&c' })
  expect(Number(answer.expires_in)).toBeGreaterThan(60)
  const self = await get('/community/self', { token: answer.access_token }, { referer: callback })
  expect(self).toMatchObject({ username: viewer.username })
  expect(done.headers.get('set-cookie')).toMatch(/HttpOnly; SameSite/)

  for (const wrong of [{ redirect_uri: 'https://elsewhere.example/' }, { client_id: 'unknown' }]) {
    const refused = await authorize('POST', { ...asked, ...viewer, ...wrong })
    expect([refused.status, refused.headers.get('location')]).toEqual([400, null])
  }
})

test('a code can be exchanged for a token only once, and only by the application that requested it', async () => {
  const verifier = 'a-long-random-text-that-only-the-application-knows'
  const challenge = createHash('sha256').update(verifier).digest('base64url')
  const client = { client_id: 'mapping-application', redirect_uri: callback }
  const proof = { code_challenge: challenge, code_challenge_method: 'S256' }
  const done = await authorize('POST', { ...client, ...proof, ...publisher, response_type: 'code' })
  const code = new URL(done.headers.get('location')!).searchParams.get('code')!

  const trade = { ...client, grant_type: 'authorization_code', code }
  expect(await post('/oauth2/token', { ...trade, code_verifier: 'guess' })).toMatchObject({
    error: { code: 400 },
  })
  const first = await post('/oauth2/token', { ...trade, code_verifier: verifier })
  expect(await get('/community/self', { token: first.access_token })).toMatchObject({
    username: publisher.username,
  })
  expect(await post('/oauth2/token', { ...trade, code_verifier: verifier })).toMatchObject({
    error: { code: 400 },
  })

  const renew = {
    grant_type: 'refresh_token',
    client_id: client.client_id,
    refresh_token: first.refresh_token,
  }
  expect(await post('/oauth2/token', renew)).toMatchObject({ username: publisher.username })
  expect(await get('/community/self', { token: first.refresh_token })).toMatchObject({ error: { code: 498 } })
})

async function get(path: string, parameters = {}, headers = {}): Promise<Answer> {
  const answer = await fetch(`${portal}${path}?${new URLSearchParams({ f: 'json', ...parameters })}`, {
    headers,
  })
  return answer.json() as Promise<Answer>
}

async function post(path: string, parameters: Record<string, string>): Promise<Answer> {
  const answer = await fetch(portal + path, { method: 'POST', body: new URLSearchParams(parameters) })
  return answer.json() as Promise<Answer>
}

function authorize(method: string, parameters: Record<string, string>): Promise<Response> {
  const text = new URLSearchParams(parameters)
  const address = `${portal}/oauth2/authorize`
  return method === 'GET'
    ? fetch(`${address}?${text}`)
    : fetch(address, { method, body: text, redirect: 'manual' })
}
