import { expect, inject, test } from 'vitest'
import allTexts from './nls/texts.json'

const services = inject('services')
const { publisher, viewer } = inject('accounts')
const root = `${services}/server/rest/services`

/** Requests a page as a browser does when the user opens a URL. */
async function getPage(url: string, headers: Record<string, string> = { accept: 'text/html,*/*;q=0.8' }) {
  const response = await fetch(url, { headers })
  return { type: response.headers.get('content-type')?.split(';')[0], text: await response.text() }
}

/** Signs in, and returns the cookie that a browser would store. */
async function signIn(account: typeof publisher): Promise<string> {
  const parameters = { client_id: 'portal', response_type: 'none', redirect_uri: `${services}/portal/` }
  const signedIn = await fetch(`${services}/portal/sharing/rest/oauth2/authorize`, {
    method: 'POST',
    body: new URLSearchParams({ ...parameters, ...account }),
    redirect: 'manual',
  })
  return signedIn.headers.get('set-cookie')!.split(';')[0]
}

test('browsers get pages, and other programs get JSON', async () => {
  const layer = `${root}/Planning/LandAndBuildings/MapServer/2`
  for (const url of [root, `${root}/Planning`, `${root}/World/FeatureServer`, layer]) {
    expect((await getPage(url)).type, url).toBe('text/html')
    expect((await getPage(`${url}?f=html`, {})).type, url).toBe('text/html')
    expect((await getPage(url, {})).type, url).toBe('application/json')
    expect((await getPage(`${url}?f=json`)).type, url).toBe('application/json')
  }
  // Operations without a page still return JSON.
  expect((await getPage(`${layer}/query?where=1=0`)).type).toBe('application/json')
})

test('all languages have all texts of the pages, with the same placeholders', () => {
  const placeholdersIn = (texts: object) =>
    Object.entries(texts).map(([key, text]) => `${key} ${/\$\{\w+\}/.exec(text) ?? ''}`)
  for (const [language, texts] of Object.entries(allTexts)) {
    expect(placeholdersIn(texts), language).toEqual(placeholdersIn(allTexts.en))
    expect(Object.values(texts), language).not.toContain('')
  }
})

test.each([
  '/portal/',
  '/portal/home/item.html?id=demonstration',
  '/portal/home/item.html?id=none',
  '/portal/home/file?id=none&error=1',
  '/portal/sharing/rest/oauth2/authorize?client_id=none',
  '/portal/sharing/rest/oauth2/authorize?client_id=portal&redirect_uri=https://elsewhere.example/',
  '/server/rest/services/None/MapServer',
])('visitors see pages in their own language: %s', async (path) => {
  const { text } = await getPage(services + path, {
    accept: 'text/html',
    'accept-language': 'de-AT,en;q=0.5',
  })
  expect(text).toContain('<html lang="de" dir="ltr">')
  const english = Object.values(allTexts.en).filter(
    (word) => !Object.values<string>(allTexts.de).includes(word),
  )
  expect(english.filter((word) => text.includes(`>${word}<`))).toEqual([])
})

test('the page of a secured service opens after the user signs in', async () => {
  const url = `${root}/Utilities/WaterNetwork/MapServer`
  expect((await getPage(url)).text).toContain('current-password')
  const cookie = await signIn(publisher)
  const getRedirect = async (url: string) => {
    const page = `${services}/portal/home/service.html?${new URLSearchParams({ url })}`
    return (await fetch(page, { headers: { cookie }, redirect: 'manual' })).headers.get('location')!
  }
  const { text } = await getPage(services + (await getRedirect(new URL(url).pathname)))
  expect(text).toContain('Hydrants')
  for (const otherUrl of ['https://elsewhere.example/server/rest/', '//elsewhere.example/', '/builder/']) {
    expect(await getRedirect(otherUrl)).toBe('/portal/')
  }
})

test('the page of a layer describes it, and all its images and links work', async () => {
  const requests = `${services}/demo/server/rest/services/CitizenRequests/FeatureServer`
  const { text } = await getPage(`${requests}/0`)
  for (const part of ['Citizen reports', 'Pothole', 'Fictional data']) expect(text).toContain(part)
  const links = [...text.matchAll(/(?:href|src)="([^"]+)"/g)].map(([, link]) => new URL(link, services).href)
  expect(links.length).toBeGreaterThan(4)
  for (const link of links) {
    const response = await fetch(link)
    expect(response.status, link).toBe(200)
    expect(await response.text(), link).not.toContain('"error"')
  }
})

test('only users with access can download a file, and browsers never display it', async () => {
  const userContent = `${services}/portal/sharing/rest/content/users/${publisher.username}`
  const post = async (url: string, body: FormData | URLSearchParams) =>
    (await fetch(url, { method: 'POST', body })).json() as Promise<Record<string, string>>
  const { token } = await post(
    `${services}/portal/sharing/rest/generateToken`,
    new URLSearchParams({ ...publisher }),
  )
  const form = new FormData()
  for (const [name, value] of Object.entries({ title: 'Places', type: 'CSV', token })) form.set(name, value)
  form.set('file', new File(['<script>1</script>'], 'Plätze.html', { type: 'text/javascript' }))
  const { id } = await post(`${userContent}/addItem`, form)
  const download = (cookie: string) =>
    fetch(`${services}/portal/home/file?id=${id}`, { headers: { cookie }, redirect: 'manual' })

  const publisherCookie = await signIn(publisher)
  const file = await download(publisherCookie)
  expect(await file.text()).toBe('<script>1</script>')
  expect(file.headers.get('content-type')).toContain('text/plain')
  expect(file.headers.get('content-disposition')).toBe(`attachment; filename*=UTF-8''Pl%C3%A4tze.html`)
  const page = await getPage(`${services}/portal/home/user.html`, { cookie: publisherCookie })
  expect(page.text).toContain(`/portal/home/file?id=${id}`)

  expect((await download(await signIn(viewer))).status).toBe(404)
  expect((await download('')).headers.get('location')).toContain('/oauth2/authorize')
  await post(`${userContent}/items/${id}/delete`, new URLSearchParams({ token }))
})

test("HTML that users enter in an item appears as text on the portal's pages", async () => {
  const portal = `${services}/portal/sharing/rest`
  const post = async (path: string, parameters: Record<string, string>) =>
    (await fetch(portal + path, { method: 'POST', body: new URLSearchParams(parameters) })).json() as Promise<
      Record<string, string>
    >
  const { token } = await post('/generateToken', { ...publisher })
  const userContent = `/content/users/${publisher.username}`
  const title = `<script>alert("1")</script>' onload='x`
  const { id } = await post(`${userContent}/addItem`, {
    title,
    type: 'Web Mapping Application',
    snippet: title,
    text: '{}',
    token,
  })
  expect((await getPage(`${services}/portal/`)).text).not.toContain(id)
  await post(`${userContent}/items/${id}/share`, { everyone: 'true', token })
  for (const page of ['/portal/', `/portal/home/item.html?id=${id}`]) {
    const { text } = await getPage(services + page)
    expect(text).toContain('&#60;script&#62;alert')
    expect(text).not.toMatch(/<script|' onload/)
  }
  await post(`${userContent}/items/${id}/delete`, { token })
})
