import { afterEach, expect, test, vi } from 'vitest'
import fetchWithPreload from './fetchWithPreload'

const url = new URL('answer.json', document.baseURI).href

afterEach(() => {
  vi.restoreAllMocks()
  globalThis.preloadedResponses = undefined
})

function preload(response: Promise<Response>) {
  globalThis.preloadedResponses = { [url]: response }
  return vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response('asked anew'))
}

const read = async (init?: RequestInit) => (await fetchWithPreload('answer.json', init)).text()

test('a response that the start page has requested is used once', async () => {
  const fetch = preload(Promise.resolve(new Response('early')))
  expect([await read(), fetch.mock.calls.length]).toEqual(['early', 0])
  expect(await read()).toBe('asked anew')
})

test.each<[string, () => Promise<Response>, RequestInit?]>([
  ['that failed', () => Promise.reject(new TypeError('No network'))],
  ['that is an error', () => Promise.resolve(new Response('', { status: 503 }))],
  [
    'to a request without credentials',
    () => Promise.resolve(new Response('early')),
    { credentials: 'include' },
  ],
])('a response %s is requested again', async (_, response, init) => {
  preload(response())
  expect(await read(init)).toBe('asked anew')
})

test('a request can be canceled even if no response ever arrives', async () => {
  preload(new Promise(() => undefined))
  const controller = new AbortController()
  const response = read({ signal: controller.signal })
  controller.abort(new Error('Too late'))
  await expect(response).rejects.toThrow('Too late')
})
