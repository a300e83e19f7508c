import type { Credential } from 'corvane/IdentityManager'
import { SignInCanceled } from 'corvane/identity/SignInCanceled'
import kernel from 'corvane/kernel'
import { beforeEach, expect, inject, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import ServiceBrowserRule from '../ServiceBrowserRule'
import freshPage from '../testPage'
import type BasicServiceBrowser from './_BasicServiceBrowser'
import FeaturelayerServiceBrowser from './FeaturelayerServiceBrowser'
import GeocodeServiceBrowser from './GeocodeServiceBrowser'
import GpServiceBrowser from './GpServiceBrowser'
import QueryableServiceBrowser from './QueryableServiceBrowser'

const baseUrl = inject('services')
const serverUrl = `${baseUrl}/server/rest/services`
const hostedUrl = `${baseUrl}/demo/server/rest/services`

/** Fake responses by URL. All other requests go to the real services. */
const fakeResponses = new Map<string, () => Response | Promise<Response>>()
const requestedUrls: string[] = []
const realFetch = window.fetch

beforeEach(() => {
  const { _restInfoCache } = new ServiceBrowserRule()
  for (const url of Object.keys(_restInfoCache)) delete _restInfoCache[url]
  fakeResponses.clear()
  requestedUrls.length = 0
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(window, 'fetch').mockImplementation((input, init) => {
    const url = String(input instanceof Request ? input.url : input).replace(/\?.*/, '')
    requestedUrls.push(url)
    return Promise.resolve(fakeResponses.get(url)?.() ?? realFetch(input, init))
  })
  const signIn = vi.spyOn(kernel.id, 'getCredential').mockRejectedValue(new SignInCanceled())
  onTestFinished(() => signIn.mockRestore())
})

const makeFailure = () => Response.json({ error: { code: 500, message: 'The disk is full.', details: [] } })

function show<B extends BasicServiceBrowser>(browser: B) {
  browser.placeAt(freshPage())
  const node = (name: string) => browser.tree.getAllTreeNodeWidgets().find(({ item }) => item.name === name)!
  const names = () => browser.tree.getAllTreeNodeWidgets().map(({ item }) => item.name)
  const open = async (name: string) => {
    await expect.poll(names).toContain(name)
    await userEvent.click(node(name).labelNode)
  }
  return { browser, node, names, open }
}

test('a layer can be found through folders, services, and groups; empty ones are hidden, and each is requested only once', async () => {
  const { browser, names, open } = show(new FeaturelayerServiceBrowser())
  const onClick = vi.fn((_item, _node, _event) => expect(browser.getSelectedItems()).toHaveLength(1))
  browser.on('tree-click', onClick)
  await browser.setUrl(`${serverUrl}/`)
  expect(names()).not.toContain('Archive')
  const expectedOrder = ['Planning', 'Utilities', 'World']
  expect([...new Set(names())].filter((name) => expectedOrder.includes(name))).toEqual(expectedOrder)
  await open('Planning')
  await open('LandAndBuildings')
  await open('Streets and trees')
  await open('Streets')
  const [selected] = browser.getSelectedItems()
  expect(selected).toMatchObject({
    name: 'Streets',
    url: `${serverUrl}/Planning/LandAndBuildings/MapServer/4`,
  })
  expect(selected!.definition!.type).toBe('Feature Layer')
  for (let times = 0; times < 2; times++) await open('Planning')
  expect(onClick).toHaveBeenCalledTimes(1)
  expect(requestedUrls.length).toBe(new Set(requestedUrls).size)
})

test('the user has to sign in only for a secured service, not for the directory that lists it', async () => {
  const secured = `${hostedUrl}/CitizenRequests/FeatureServer`
  let isSignedIn = false
  const tokenError = { error: { code: 499, message: 'Token Required', details: [] } }
  for (const url of [secured, `${secured}/0`])
    fakeResponses.set(url, () => (isSignedIn ? undefined! : Response.json(tokenError)))
  const signIns = () =>
    vi.mocked(kernel.id.getCredential).mock.calls.filter(([, options]) => !options?.isSilent)
  const { browser, names, open, node } = show(new FeaturelayerServiceBrowser())
  await browser.setUrl(serverUrl)
  expect([names().includes('Utilities'), signIns()]).toEqual([true, []])
  await browser.setUrl(hostedUrl)
  expect([names().includes('CitizenRequests'), signIns()]).toEqual([true, []])

  await open('CitizenRequests')
  await expect.poll(() => node('CitizenRequests').domNode.textContent).toContain('Sign in')
  expect(signIns()).toHaveLength(1)
  vi.mocked(kernel.id.getCredential).mockImplementation(async (_url, options) => {
    if (options?.isSilent) throw new SignInCanceled()
    isSignedIn = true
    return {} as Credential
  })
  await userEvent.click(node('CitizenRequests').domNode.querySelector('button')!)
  await open('Requests')
  expect(browser.getSelectedItems()).toMatchObject([{ url: `${secured}/0`, definition: { id: 0 } }])
})

test("loaded services can be used while another one doesn't respond", async () => {
  const { promise, resolve } = createDeferred()
  fakeResponses.set(`${serverUrl}/World/MapServer`, () => promise.then(() => makeFailure()))
  const { browser, open } = show(new FeaturelayerServiceBrowser())
  const listing = browser.setUrl(serverUrl)
  await expect.poll(() => browser.domNode.textContent).toContain('Loading more services...')
  await open('Planning')
  await open('LandAndBuildings')
  resolve()
  await listing
  expect(browser.domNode.textContent).not.toContain('more services')
})

test("a service that can't be read is left out, and the others stay", async () => {
  fakeResponses.set(`${hostedUrl}/CitizenRequests/FeatureServer`, makeFailure)
  const { browser, names, open } = show(new QueryableServiceBrowser({ multiple: true }))
  const onError = vi.fn()
  browser.on('error', onError)
  await browser.setUrl(hostedUrl)
  expect(names().sort()).toEqual(['NewRequests', 'OwnRequests', 'PublicTransport', 'UnitedStatesCounties'])
  await browser.setUrl(`${serverUrl}/Surveys/MapServer`)
  expect([names(), browser.getSelectedItems().length]).toEqual([['Pavement condition'], 1])

  fakeResponses.set(`${serverUrl}/Settlement/Land/MapServer`, makeFailure)
  await browser.setUrl(`${serverUrl}/Settlement`)
  expect(names()).toEqual(['Cities'])
  expect(onError).not.toHaveBeenCalled()

  await open('Cities')
  fakeResponses.set(`${serverUrl}/Transportation`, makeFailure)
  await expect(browser.setUrl(`${serverUrl}/Transportation`)).rejects.toMatchObject({
    errorCode: 'NETWORK_ERROR',
  })
  expect(onError.mock.calls).toEqual([[kestoNls.basicServiceBrowser.invalidUrlTip]])
})

test('a branch that failed to load can be opened again', async () => {
  const { browser, names, open, node } = show(new FeaturelayerServiceBrowser())
  await browser.setUrl(hostedUrl)
  const groupUrl = `${hostedUrl}/PublicTransport/FeatureServer/0`
  fakeResponses.set(groupUrl, makeFailure)
  await open('PublicTransport')
  await expect.poll(() => node('PublicTransport').domNode.textContent).toContain('The disk is full.')
  fakeResponses.clear()
  await open('PublicTransport')
  await open('PublicTransport')
  await open('Транспорт')
  await open('Городской транспорт')
  await expect
    .poll(names)
    .toEqual(expect.arrayContaining(['Остановки', 'Routes <b>A</b> & <img src=x onerror=alert(1)>']))
  expect(browser.domNode.querySelector('img[src=x]')).toBeNull()
})

test('a listing stops when another one replaces it or the browser is destroyed', async () => {
  const { browser, names } = show(new FeaturelayerServiceBrowser())
  const { promise, resolve } = createDeferred()
  fakeResponses.set(`${serverUrl}/World/MapServer`, () =>
    promise.then(() => realFetch(`${serverUrl}/World/MapServer?f=json`)),
  )
  const first = browser.setUrl(serverUrl)
  await expect.poll(names).toContain('Surveys')
  const second = browser.setUrl(`${hostedUrl}/PublicTransport/FeatureServer/2`)
  await expect(first).rejects.toMatchObject({ name: 'AbortError' })
  await second
  resolve()
  await new Promise((done) => setTimeout(done, 300))
  expect([names(), browser.getSelectedItems().map(({ name }) => name)]).toEqual([
    ['Остановки'],
    ['Остановки'],
  ])
  expect(browser.shelter.hidden).toBe(true)

  const third = browser.setUrl(`${serverUrl}/World/MapServer`)
  browser.destroy()
  await expect(third).rejects.toMatchObject({ name: 'AbortError' })
})

test('an invalid URL is rejected without a request, and the tree stays', async () => {
  const { browser, names } = show(new FeaturelayerServiceBrowser())
  await browser.setUrl(`${serverUrl}/Surveys/MapServer/1`)
  const before = requestedUrls.length
  for (const url of ['', 'http://x.org', null as never])
    await expect(browser.setUrl(url).catch((reason) => ({ reason }))).resolves.toEqual({ reason: undefined })
  expect([requestedUrls.length - before, names()]).toEqual([0, ['Pavement condition']])
})

test('geocoding services can be selected at the top level and in folders', async () => {
  const { browser, names, open } = show(new GeocodeServiceBrowser())
  await browser.setUrl(serverUrl)
  expect(names()).toEqual(['Planning', 'World'])
  await open('Planning')
  await open('Addresses')
  expect(browser.getSelectedItems()).toEqual([
    { name: 'Addresses', url: `${serverUrl}/Planning/Addresses/GeocodeServer` },
  ])
})

test('the only task of a service is selected, and a message appears if there is none', async () => {
  const serviceUrl = `${serverUrl}/Terrain/GPServer`
  fakeResponses.set(serviceUrl, () => Response.json({ tasks: ['Slope'] }))
  fakeResponses.set(`${serviceUrl}/Slope`, () =>
    Response.json({ name: 'Slope', displayName: 'How steep it is' }),
  )
  const { browser } = show(new GpServiceBrowser())
  await browser.setUrl(serviceUrl)
  expect(browser.getSelectedItems()).toEqual([{ name: 'How steep it is', url: `${serviceUrl}/Slope` }])
  await browser.setUrl(hostedUrl)
  expect(browser.domNode.textContent).toContain('nothing to select')
})

function createDeferred() {
  let resolve = () => {}
  const promise = new Promise<void>((done) => (resolve = done))
  return { promise, resolve: () => resolve() }
}
