import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, expect, test } from 'vitest'
import { runFor } from '../turns/requesters'
import Thread from './Thread'

class Worker extends Thread {
  constructor() {
    const answers = 'export default { answer: () => 42, never() { for (;;); } }'
    super('test', new URL(`data:text/javascript,${answers}`), { limit: 3000 })
  }
  ask(name: 'answer' | 'never'): Promise<number> {
    return this.call([name], [])
  }
}

const worker = new Worker()
afterAll(() => worker.close())

test("an endless computation is stopped, and doesn't hold up other visitors", async () => {
  const endless = expect(worker.ask('never')).rejects.toThrow('too long')
  const next = worker.ask('answer')
  const other = runFor({ visitor: 'anna', isGone: false }, () => worker.ask('answer'))
  expect(await Promise.race([next.then(() => 'next'), other])).toBe(42)
  await endless
  expect(await next).toBe(42)
  const requester = { isGone: false }
  const unwanted = runFor(requester, () => worker.ask('never'))
  await wait(100)
  requester.isGone = true
  await expect(unwanted).rejects.toThrow('Nobody waits')
  expect(await worker.ask('answer')).toBe(42)
})
