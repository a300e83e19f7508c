import { expect, test } from 'vitest'
import { currentRequester, RequestAbandoned, runFor } from '../turns/requesters'
import type Database from './Database'
import ResponseCache from './ResponseCache'

function create(maxSize = 1000) {
  const stamps: Record<string, number> = { towns: 0 }
  const stampOf = async (tables: string[]) => tables.map((table) => stamps[table]).join()
  let count = 0
  const cache = new ResponseCache<string>({ stampOf } as Partial<Database> as Database, maxSize)
  const getResponse = (request: string) => cache.get(request, ['towns'], async () => `${request} ${++count}`)
  return { stamps, cache, getResponse }
}

test('a response stays cached until a record changes, and simultaneous requests share it', async () => {
  const { stamps, getResponse } = create()
  expect(await Promise.all([getResponse('a'), getResponse('a'), getResponse('b')])).toEqual([
    'a 1',
    'a 1',
    'b 2',
  ])
  expect(await getResponse('a')).toBe('a 1')
  stamps.towns++
  expect(await getResponse('a')).toBe('a 3')
  // Responses that depend on the clock are never cached.
  for (const request of ['x > CURRENT_DATE', JSON.stringify('x >\nCURRENT_DATE')])
    expect(await getResponse(request)).not.toBe(await getResponse(request))
})

test('the least recently used responses are removed first', async () => {
  const { getResponse } = create(9)
  for (const request of ['a', 'b', 'c', 'a', 'd']) await getResponse(request)
  expect([await getResponse('a'), await getResponse('b')]).toEqual(['a 1', 'b 5'])
})

test('a visitor who leaves doesn’t cancel a response that others are waiting for', async () => {
  const { cache } = create()
  const [first, second] = [{ isGone: false }, { isGone: false }]
  const makeResponse = async () => {
    const requester = currentRequester()
    await new Promise((resolve) => setTimeout(resolve, 10))
    if (requester?.isGone) throw new RequestAbandoned()
    return 'answer'
  }
  const getResponse = (requester: typeof first, request: string) =>
    runFor(requester, () => cache.get(request, [], makeResponse)).catch((error) => error)
  const requests = [getResponse(first, 'shared'), getResponse(second, 'shared'), getResponse(first, 'own')]
  first.isGone = true
  expect(await Promise.all(requests)).toEqual(['answer', 'answer', expect.any(RequestAbandoned)])
})
