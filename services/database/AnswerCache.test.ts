import { expect, test } from 'vitest'
import { currentRequester, RequestAbandoned, runFor } from '../turns/requesters'
import AnswerCache from './AnswerCache'
import type Database from './Database'

function create(most = 1000) {
  const stamps: Record<string, number> = { towns: 0 }
  const stampOf = async (tables: string[]) => tables.map((table) => stamps[table]).join()
  let made = 0
  const answers = new AnswerCache<string>({ stampOf } as Partial<Database> as Database, most)
  const ask = (question: string) => answers.get(question, ['towns'], async () => `${question} ${++made}`)
  return { stamps, answers, ask }
}

test('a response stays cached until a record changes, and simultaneous requests share it', async () => {
  const { stamps, ask } = create()
  expect(await Promise.all([ask('a'), ask('a'), ask('b')])).toEqual(['a 1', 'a 1', 'b 2'])
  expect(await ask('a')).toBe('a 1')
  stamps.towns++
  expect(await ask('a')).toBe('a 3')
  // Responses that depend on the clock are never cached.
  for (const question of ['x > CURRENT_DATE', JSON.stringify('x >\nCURRENT_DATE')])
    expect(await ask(question)).not.toBe(await ask(question))
})

test('the least recently used responses are removed first', async () => {
  const { ask } = create(9)
  for (const question of ['a', 'b', 'c', 'a', 'd']) await ask(question)
  expect([await ask('a'), await ask('b')]).toEqual(['a 1', 'b 5'])
})

test('a visitor who leaves doesn’t cancel a response that others are waiting for', async () => {
  const { answers } = create()
  const [first, second] = [{ isGone: false }, { isGone: false }]
  const make = async () => {
    const requester = currentRequester()
    await new Promise((resolve) => setTimeout(resolve, 10))
    if (requester?.isGone) throw new RequestAbandoned()
    return 'answer'
  }
  const ask = (requester: typeof first, question: string) =>
    runFor(requester, () => answers.get(question, [], make)).catch((error) => error)
  const asked = [ask(first, 'shared'), ask(second, 'shared'), ask(first, 'own')]
  first.isGone = true
  expect(await Promise.all(asked)).toEqual(['answer', 'answer', expect.any(RequestAbandoned)])
})
