import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import measureTime from './measureTime'
import Queue from './Queue'

/** Queues tasks for visitors, and records the order in which they start. */
function recorder(queue: Queue) {
  const order: string[] = []
  const enqueue = (visitor: string, time = 10, options: Parameters<Queue['run']>[1] = {}) => {
    const work = async () => {
      order.push(visitor)
      await wait(time)
    }
    return queue.run(work, { requester: { visitor, isGone: false }, ...options })
  }
  return { order, enqueue }
}

test('one visitor’s many tasks neither delay other visitors nor keep them out of the queue', async () => {
  const { order, enqueue } = recorder(new Queue(2, { maxWaiting: 4 }))
  const many = Array.from({ length: 6 }, () => enqueue('mallory'))
  await expect(enqueue('mallory')).rejects.toThrow(/Too many/)
  const one = enqueue('anna')
  await expect(many.pop()).rejects.toThrow(/Too many/)
  await Promise.all([...many, one])
  expect(order).toEqual(['mallory', 'mallory', 'anna', 'mallory', 'mallory', 'mallory'])
})

test('visitors with short tasks go before visitors with long ones', async () => {
  const { order, enqueue } = recorder(new Queue(1))
  const long = Array.from({ length: 3 }, () => enqueue('mallory', 60))
  const short = Array.from({ length: 4 }, () => enqueue('anna', 5))
  await Promise.all([...long, ...short])
  expect(order).toEqual(['mallory', 'anna', 'anna', 'anna', 'anna', 'mallory', 'mallory'])
})

test('short tasks overtake long ones, and abandoned tasks are skipped', async () => {
  const { order, enqueue } = recorder(new Queue(1))
  await enqueue('anna', 50, { kind: 'long' })
  await enqueue('anna', 1, { kind: 'short' })
  const requester = { isGone: false }
  const abandoned = enqueue('gone', 1, { requester })
  const all = [
    enqueue('long', 50, { requester, kind: 'long', isNeeded: true }),
    enqueue('gone', 1, { requester }),
    enqueue('short', 1, { requester, kind: 'short', isNeeded: true }),
  ]
  requester.isGone = true
  await expect(all[1]).rejects.toThrow('No one is waiting')
  await Promise.all([abandoned, all[0], all[2]])
  expect(order).toEqual(['anna', 'anna', 'gone', 'short', 'long'])
})

test('a canceled task leaves the queue', async () => {
  const { order, enqueue } = recorder(new Queue(1, { maxWaiting: 2 }))
  const controller = new AbortController()
  const all = [enqueue('first'), enqueue('second', 10, { signal: controller.signal }), enqueue('third')]
  await expect(enqueue('fourth')).rejects.toThrow(/Too many/)
  controller.abort(new Error('gone'))
  await expect(all[1]).rejects.toThrow('gone')
  await Promise.all([all[0], all[2]])
  await enqueue('fifth')
  expect(order).toEqual(['first', 'third', 'fifth'])
})

test('while one visitor’s long tasks take all slots, other visitors share an extra one', async () => {
  const queue = new Queue(2)
  const { order, enqueue } = recorder(queue)
  const long = Array.from({ length: 4 }, () => enqueue('mallory', 900))
  const first = Promise.race(long).then(() => 'mallory')
  expect(await Promise.race([first, Promise.all([enqueue('anna'), enqueue('bert')])])).not.toBe('mallory')
  await enqueue('anna')
  await Promise.all(long)
  expect(order).toEqual(['mallory', 'mallory', 'anna', 'bert', 'anna', 'mallory', 'mallory'])
})

test('measured times don’t include the wait in the queue', async () => {
  const { enqueue } = recorder(new Queue(1))
  const long = enqueue('mallory', 400)
  const time = await measureTime(() => enqueue('anna', 10))
  await long
  expect(time).toBeLessThan(200)
})

test('extra slots, up to their limit, go to visitors without a running task', async () => {
  const { order, enqueue } = recorder(new Queue(1, { extraSlots: 2 }))
  const all = ['mallory', 'mallory', 'anna', 'bert', 'carl'].map((visitor) => enqueue(visitor, 3000))
  await wait(2000)
  expect(order).toEqual(['mallory', 'anna', 'bert'])
  await Promise.all(all)
})
