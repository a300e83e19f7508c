import { afterEach, expect, it, vi } from 'vitest'
import Graphic from '../../graphic'
import Connection from './Connection'
import Tracks from './Tracks'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('a connection without any response counts as lost, and the next URL is tried', () => {
  vi.useFakeTimers()
  const opened: string[] = []
  const asked = vi.fn()
  class Mute extends EventTarget {
    send = asked
    close = () => {}
    constructor(address: string) {
      super()
      opened.push(address)
    }
  }
  vi.stubGlobal('WebSocket', Mute)
  const connection = new Connection()
  connection.addresses = ['ws://one/', 'ws://two']
  const lost = vi.fn()
  connection.on('lost', lost)
  connection.open()
  vi.advanceTimersByTime(16_000)
  expect([asked.mock.calls.length, lost.mock.calls.length]).toEqual([1, 0])
  vi.advanceTimersByTime(10_000)
  expect(lost).toHaveBeenCalledOnce()
  expect(opened).toEqual(['ws://one/subscribe', 'ws://two/subscribe'])
  connection.close()
  vi.advanceTimersByTime(100_000)
  expect(opened).toHaveLength(2)
})

it('an invalid URL is skipped', () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const opened: string[] = []
  class Strict extends EventTarget {
    close = () => {}
    constructor(address: string) {
      super()
      if (!URL.canParse(address)) throw new SyntaxError('Invalid URL')
      opened.push(address)
    }
  }
  vi.stubGlobal('WebSocket', Strict)
  const connection = new Connection()
  connection.addresses = ['ws://one:none', 'ws://two']
  connection.open()
  vi.advanceTimersByTime(1000)
  expect(opened).toEqual(['ws://two/subscribe'])
  connection.close()
})

it('objects are removed once they have been silent for much longer than usual', () => {
  const tracks = new Tracks()
  const [bus, later, sensor] = [new Graphic(), new Graphic(), new Graphic()]
  tracks.add('bus', bus, 0)
  tracks.add('sensor', sensor, 0)
  tracks.add('bus', later, 1000)
  expect(tracks.cutSilent(5000)).toEqual([])
  expect(tracks.cutSilent(7000)).toEqual([bus, later])
  expect(tracks.latest).toEqual([sensor])
  expect([tracks.cutSilent(9000, 9000), tracks.cutSilent(9001, 9000)]).toEqual([[], [sensor]])
})
