import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import Queue from './Queue'
import timeOf from './timeOf'

/** Queues tasks for visitors, and records the order in which they start. */
function recorder(queue: Queue) {
  const order: string[] = []
  const enter = (visitor: string, time = 10, wish: Parameters<Queue['run']>[1] = {}) => {
    const work = async () => {
      order.push(visitor)
      await wait(time)
    }
    return queue.run(work, { requester: { visitor, isGone: false }, ...wish })
  }
  return { order, enter }
}

test('one visitor’s many tasks neither delay other visitors nor keep them out of the queue', async () => {
  const { order, enter } = recorder(new Queue(2, { mostWaiting: 4 }))
  const many = Array.from({ length: 6 }, () => enter('mallory'))
  await expect(enter('mallory')).rejects.toThrow(/Too many/)
  const one = enter('anna')
  await expect(many.pop()).rejects.toThrow(/Too many/)
  await Promise.all([...many, one])
  expect(order).toEqual(['mallory', 'mallory', 'anna', 'mallory', 'mallory', 'mallory'])
})

test('visitors with short tasks go before visitors with long ones', async () => {
  const { order, enter } = recorder(new Queue(1))
  const long = Array.from({ length: 3 }, () => enter('mallory', 60))
  const short = Array.from({ length: 4 }, () => enter('anna', 5))
  await Promise.all([...long, ...short])
  expect(order).toEqual(['mallory', 'anna', 'anna', 'anna', 'anna', 'mallory', 'mallory'])
})

test('short tasks overtake long ones, and abandoned tasks are skipped', async () => {
  const { order, enter } = recorder(new Queue(1))
  await enter('anna', 50, { kind: 'long' })
  await enter('anna', 1, { kind: 'short' })
  const requester = { isGone: false }
  const gone = enter('gone', 1, { requester })
  const all = [
    enter('long', 50, { requester, kind: 'long', isNeeded: true }),
    enter('gone', 1, { requester }),
    enter('short', 1, { requester, kind: 'short', isNeeded: true }),
  ]
  requester.isGone = true
  await expect(all[1]).rejects.toThrow('Nobody waits')
  await Promise.all([gone, all[0], all[2]])
  expect(order).toEqual(['anna', 'anna', 'gone', 'short', 'long'])
})

test('a canceled task leaves the queue', async () => {
  const { order, enter } = recorder(new Queue(1, { mostWaiting: 2 }))
  const impatient = new AbortController()
  const all = [enter('first'), enter('second', 10, { signal: impatient.signal }), enter('third')]
  await expect(enter('fourth')).rejects.toThrow(/Too many/)
  impatient.abort(new Error('gone'))
  await expect(all[1]).rejects.toThrow('gone')
  await Promise.all([all[0], all[2]])
  await enter('fifth')
  expect(order).toEqual(['first', 'third', 'fifth'])
})

test('while one visitor’s long tasks take all places, other visitors share an extra one', async () => {
  const queue = new Queue(2)
  const { order, enter } = recorder(queue)
  const long = Array.from({ length: 4 }, () => enter('mallory', 900))
  const first = Promise.race(long).then(() => 'mallory')
  expect(await Promise.race([first, Promise.all([enter('anna'), enter('bert')])])).not.toBe('mallory')
  await enter('anna')
  await Promise.all(long)
  expect(order).toEqual(['mallory', 'mallory', 'anna', 'bert', 'anna', 'mallory', 'mallory'])
})

test('measured times don’t include the wait in the queue', async () => {
  const { enter } = recorder(new Queue(1))
  const long = enter('mallory', 400)
  const time = await timeOf(() => enter('anna', 10))
  await long
  expect(time).toBeLessThan(200)
})

test('extra places, up to their limit, go to visitors without a running task', async () => {
  const { order, enter } = recorder(new Queue(1, { spare: 2 }))
  const all = ['mallory', 'mallory', 'anna', 'bert', 'carl'].map((visitor) => enter(visitor, 3000))
  await wait(2000)
  expect(order).toEqual(['mallory', 'anna', 'bert'])
  await Promise.all(all)
})
