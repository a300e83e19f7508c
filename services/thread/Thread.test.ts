import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, expect, test } from 'vitest'
import { runFor } from '../turns/requesters'
import Thread from './Thread'

class Worker extends Thread {
  constructor() {
    const handlers = 'export default { answer: () => 42, never() { for (;;); } }'
    super('test', new URL(`data:text/javascript,${handlers}`), { taskTimeout: 3000 })
  }
  callHandler(name: 'answer' | 'never'): Promise<number> {
    return this.call([name], [])
  }
}

const worker = new Worker()
afterAll(() => worker.close())

test("an endless computation is stopped, and doesn't hold up other visitors", async () => {
  const endless = expect(worker.callHandler('never')).rejects.toThrow('too long')
  const next = worker.callHandler('answer')
  const other = runFor({ visitor: 'anna', isGone: false }, () => worker.callHandler('answer'))
  expect(await Promise.race([next.then(() => 'next'), other])).toBe(42)
  await endless
  expect(await next).toBe(42)
  const requester = { isGone: false }
  const abandoned = runFor(requester, () => worker.callHandler('never'))
  await wait(100)
  requester.isGone = true
  await expect(abandoned).rejects.toThrow('No one is waiting')
  expect(await worker.callHandler('answer')).toBe(42)
})
