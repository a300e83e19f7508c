import { expect, it, vi } from 'vitest'
import { after, around, before } from './aspect'
import Evented from './Evented'
import type Handle from './Handle'
import topic from './topic'

declare module './topic' {
  interface Topics {
    test: [value: unknown]
  }
}

const buses = {
  topic: {
    on: (listener: (value: unknown) => void) => topic.subscribe('test', listener),
    emit: (value: unknown) => topic.publish('test', value),
  },
  Evented: (() => {
    const source = new Evented()
    return {
      on: (listener: (value: unknown) => void) => source.on('test', listener),
      emit: (value: unknown) => source.emit('test', value),
    }
  })(),
}

it.each(Object.entries(buses))(
  '%s calls listeners in order, continues after a failure, and skips those just removed',
  (_, bus) => {
    const consoleError = vi.spyOn(console, 'error').mockImplementation(() => {})
    const log: string[] = []
    let third: Handle
    const subscriptions = [
      bus.on(() => {
        log.push('first')
        third.remove()
        subscriptions.push(bus.on(() => log.push('new')))
      }),
      bus.on(() => {
        throw new Error('broken')
      }),
      (third = bus.on(() => log.push('third'))),
      bus.on((value) => log.push(`last ${value}`)),
    ]
    bus.emit(1)
    expect(log).toEqual(['first', 'last 1'])
    expect(consoleError).toHaveBeenCalledOnce()
    for (const handle of subscriptions) handle.remove()
    bus.emit(2)
    expect(log).toHaveLength(2)
    consoleError.mockRestore()
  },
)

it('functions attached to a method run in order, and can be removed in any order', () => {
  const log: string[] = []
  const target = {
    name: 'x',
    add(n: number) {
      log.push(`add ${n}`)
      return `${this.name}${n}`
    },
  }
  const handles = [
    before(target, 'add', (n) => log.push(`before ${n}`)),
    after(target, 'add', (n) => log.push(`after ${n}`)),
    around(target, 'add', (add) => (n) => `(${add(n + 1)})`),
    around(target, 'add', (add) => (n) => `[${add(n * 10)}]`),
  ]
  expect(target.add(1)).toBe('[(x11)]')
  expect(log).toEqual(['before 1', 'add 11', 'after 1'])
  handles[2]!.remove()
  expect(target.add(1)).toBe('[x10]')
  for (const handle of handles) handle.remove()
  log.length = 0
  expect(target.add(1)).toBe('x1')
  expect(log).toEqual(['add 1'])
})
