import { createHash } from 'node:crypto'
import { expect, inject, test } from 'vitest'

const services = inject('services')
const { publisher, viewer } = inject('accounts')
const portal = `${services}/portal/sharing/rest`
const callback = `${services}/kesto/oauth-callback.html`

// biome-ignore lint/suspicious/noExplicitAny: the tests check the contents themselves
type Json = Record<string, any>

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
  for (const invalid of ['x', `${Buffer.from(forged).toString('base64url')}.${signature}`]) {
    expect(await get('/portals/self', { token: invalid })).toMatchObject({ error: { code: 498 } })
  }

  const bound = await post('/generateToken', { ...viewer, referer: 'https://maps.example' })
  const self = (referer: string) => get('/community/self', { token: bound.token }, { referer })
  expect(await self('https://maps.example/page?a=b')).toMatchObject({ username: viewer.username })
  expect(await self('https://elsewhere.example/')).toMatchObject({ error: { code: 498 } })
  // Some browsers and proxies leave out the referring URL.
  const own = await post('/generateToken', { ...viewer, referer: services })
  const selfFrom = (site: string) => get('/community/self', { token: own.token }, { 'sec-fetch-site': site })
  expect(await selfFrom('same-origin')).toMatchObject({ username: viewer.username })
  expect(await selfFrom('cross-site')).toMatchObject({ error: { code: 498 } })
})

test('items can be added, shared, changed, and deleted, and every step checks permissions', async () => {
  const contentPath = `/content/users/${publisher.username}`
  const { token } = await post('/generateToken', { ...publisher })
  const viewerToken = (await post('/generateToken', { ...viewer })).token
  const text = JSON.stringify({
    operationalLayers: [{ url: `${services}/server/rest/services/World/MapServer` }],
  })
  const fields = { title: 'Bicycle Racks', type: 'Web Map', tags: 'city, bicycles', text }

  expect(await post(`${contentPath}/addItem`, fields)).toMatchObject({ error: { code: 499 } })
  expect(await post(`${contentPath}/addItem`, { ...fields, token: viewerToken })).toMatchObject({
    error: { code: 403 },
  })
  const forViewer = await post(`/content/users/${viewer.username}/addItem`, { ...fields, token: viewerToken })
  expect(forViewer).toMatchObject({ error: { code: 403 } })

  const { id } = await post(`${contentPath}/addItem`, { ...fields, token })
  expect(await get(`/content/items/${id}`)).toMatchObject({ error: { code: 499 } })
  expect(await get(`/content/items/${id}`, { token: viewerToken })).toMatchObject({ error: { code: 403 } })
  expect((await get('/search', { q: 'title:"bicycle racks"' })).total).toBe(0)
  expect((await get('/search', { q: 'bicycle', token })).results[0]).toMatchObject({
    id,
    tags: ['city', 'bicycles'],
  })
  expect(await get(`/content/items/${id}/data`, { token })).toEqual(JSON.parse(text))

  await post(`${contentPath}/items/${id}/share`, { groups: 'planning,nowhere', token })
  expect(await get(`/content/items/${id}`, { token: viewerToken })).toMatchObject({ access: 'shared' })
  await post(`${contentPath}/items/${id}/share`, { everyone: 'true', token })
  expect((await get('/search', { q: 'title:"bicycle racks" AND access:public' })).total).toBe(1)

  expect(
    await post(`${contentPath}/items/${id}/update`, { title: 'Mine', token: viewerToken }),
  ).toMatchObject({
    error: { code: 403 },
  })
  await post(`${contentPath}/items/${id}/update`, { title: 'Racks', token })
  expect(await get(`/content/items/${id}`)).toMatchObject({ title: 'Racks', tags: ['city', 'bicycles'] })
  expect(await post(`${contentPath}/items/${id}/delete`, { token: viewerToken })).toMatchObject({
    error: { code: 403 },
  })
  expect(await post(`${contentPath}/items/${id}/delete`, { token })).toMatchObject({ success: true })
  expect(await get(`/content/items/${id}`)).toMatchObject({ error: { code: 404 } })
})

test("the basemap gallery's queries find all basemaps, sorted and page by page", async () => {
  const { basemapGalleryGroupQuery, defaultBasemap } = await get('/portals/self')
  const [group] = (await get('/community/groups', { q: basemapGalleryGroupQuery })).results
  const q = `group:${group.id} AND type:"web map"`
  const { results, total } = await get('/search', { q, sortField: 'name', sortOrder: 'desc', num: '50' })
  const titles = results.map(({ title }: Json) => title)
  expect(total).toBeGreaterThan(2)
  expect(titles).toEqual([...titles].sort().reverse())
  expect(titles).toContain(defaultBasemap.title)

  const pages = [await get('/search', { q, num: '2' })]
  while (pages.at(-1)!.nextStart > 0) {
    pages.push(await get('/search', { q, num: '2', start: String(pages.at(-1)!.nextStart) }))
  }
  expect(new Set(pages.flatMap((page) => page.results.map(({ id }: Json) => id))).size).toBe(total)
})

test('services are found as items, by type and by location', async () => {
  const q = 'type:"Feature Service" access:public'
  const { results } = await get('/search', { q })
  expect(results.length).toBeGreaterThan(3)
  // Other tests publish and delete services at the same time, so look up one that stays.
  const [{ url }] = (await get('/search', { q: `${q} id:world-feature-service` })).results
  expect((await (await fetch(`${url}?f=json`)).json()) as Json).toHaveProperty('layers')
  const countIn = async (bbox: string) => (await get('/search', { q: 'id:united-states', bbox })).total
  expect([await countIn('-100,30,-90,40'), await countIn('10,50,11,51')]).toEqual([1, 0])
})

test.each([
  ['nn-NO', '', 'Logg inn'],
  ['', 'fr;q=0.3, pt-AO, en;q=0.5', 'Iniciar sessão'],
  ['', 'xx, zh-MO;q=0.9', '登入'],
  ['', '*', 'Sign in'],
  ['he-il', 'de', 'dir="rtl"'],
])('the sign-in page uses the language of the user: %s %s', async (locale, acceptLanguage, text) => {
  const parameters = new URLSearchParams({
    client_id: 'mapping-application',
    response_type: 'token',
    redirect_uri: callback,
    ...(locale && { locale }),
  })
  const page = await fetch(`${portal}/oauth2/authorize?${parameters}`, {
    headers: { 'accept-language': acceptLanguage },
  })
  expect(await page.text()).toContain(text)
})

test('signing in redirects to the application and nowhere else', async () => {
  const parameters = {
    client_id: 'mapping-application',
    response_type: 'token',
    redirect_uri: callback,
    state: 'a b&c',
  }
  const page = await authorize('GET', parameters)
  expect(await page.text()).toContain('autocomplete="current-password"')

  const failed = await authorize('POST', { ...parameters, username: viewer.username, password: '<b>' })
  expect([failed.status, failed.headers.get('location')]).toEqual([200, null])

  const response = await authorize('POST', { ...parameters, ...viewer })
  const [url, fragment] = response.headers.get('location')!.split('#')
  const result = Object.fromEntries(new URLSearchParams(fragment))
  expect(url).toBe(callback)
  expect(result).toMatchObject({ username: viewer.username, state: 'a b&c' })
  expect(Number(result.expires_in)).toBeGreaterThan(60)
  const self = await get('/community/self', { token: result.access_token }, { referer: callback })
  expect(self).toMatchObject({ username: viewer.username })
  expect(response.headers.get('set-cookie')).toMatch(/HttpOnly; SameSite/)

  for (const wrong of [{ redirect_uri: 'https://elsewhere.example/' }, { client_id: 'unknown' }]) {
    const refused = await authorize('POST', { ...parameters, ...viewer, ...wrong })
    expect([refused.status, refused.headers.get('location')]).toEqual([400, null])
  }
})

test('a code can be exchanged for a token only once, and only by the application that requested it', async () => {
  const verifier = 'a-long-random-text-that-only-the-application-knows'
  const challenge = createHash('sha256').update(verifier).digest('base64url')
  const client = { client_id: 'mapping-application', redirect_uri: callback }
  const proof = { code_challenge: challenge, code_challenge_method: 'S256' }
  const response = await authorize('POST', { ...client, ...proof, ...publisher, response_type: 'code' })
  const code = new URL(response.headers.get('location')!).searchParams.get('code')!

  const exchange = { ...client, grant_type: 'authorization_code', code }
  expect(await post('/oauth2/token', { ...exchange, code_verifier: 'guess' })).toMatchObject({
    error: { code: 400 },
  })
  const first = await post('/oauth2/token', { ...exchange, code_verifier: verifier })
  expect(await get('/community/self', { token: first.access_token })).toMatchObject({
    username: publisher.username,
  })
  expect(await post('/oauth2/token', { ...exchange, code_verifier: verifier })).toMatchObject({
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

async function get(path: string, parameters = {}, headers = {}): Promise<Json> {
  const response = await fetch(`${portal}${path}?${new URLSearchParams({ f: 'json', ...parameters })}`, {
    headers,
  })
  return response.json() as Promise<Json>
}

async function post(path: string, parameters: Record<string, string>): Promise<Json> {
  const response = await fetch(portal + path, { method: 'POST', body: new URLSearchParams(parameters) })
  return response.json() as Promise<Json>
}

function authorize(method: string, parameters: Record<string, string>): Promise<Response> {
  const text = new URLSearchParams(parameters)
  const url = `${portal}/oauth2/authorize`
  return method === 'GET' ? fetch(`${url}?${text}`) : fetch(url, { method, body: text, redirect: 'manual' })
}
