import { afterEach, expect, test, vi } from 'vitest'
import fetchOnce from './fetchOnce'

const url = new URL('answer.json', document.baseURI).href

afterEach(() => {
  vi.restoreAllMocks()
  globalThis.askedAhead = undefined
})

function askAhead(answer: Promise<Response>) {
  globalThis.askedAhead = { [url]: answer }
  return vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response('asked anew'))
}

const read = async (init?: RequestInit) => (await fetchOnce('answer.json', init)).text()

test('a response that the start page has requested is used once', async () => {
  const fetch = askAhead(Promise.resolve(new Response('early')))
  expect([await read(), fetch.mock.calls.length]).toEqual(['early', 0])
  expect(await read()).toBe('asked anew')
})

test.each<[string, () => Promise<Response>, RequestInit?]>([
  ['that failed', () => Promise.reject(new TypeError('No network'))],
  ['that is an error', () => Promise.resolve(new Response('', { status: 503 }))],
  [
    'to somebody without credentials',
    () => Promise.resolve(new Response('early')),
    { credentials: 'include' },
  ],
])('a response %s is requested again', async (_, answer, init) => {
  askAhead(answer())
  expect(await read(init)).toBe('asked anew')
})

test('a request can be canceled even if no response ever arrives', async () => {
  askAhead(new Promise(() => undefined))
  const stop = new AbortController()
  const answer = read({ signal: stop.signal })
  stop.abort(new Error('Too late'))
  await expect(answer).rejects.toThrow('Too late')
})
