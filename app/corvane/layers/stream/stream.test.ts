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
  const sendSpy = vi.fn()
  class SilentSocket extends EventTarget {
    send = sendSpy
    close = () => {}
    constructor(url: string) {
      super()
      opened.push(url)
    }
  }
  vi.stubGlobal('WebSocket', SilentSocket)
  const connection = new Connection()
  connection.urls = ['ws://one/', 'ws://two']
  const lost = vi.fn()
  connection.on('lost', lost)
  connection.open()
  vi.advanceTimersByTime(16_000)
  expect([sendSpy.mock.calls.length, lost.mock.calls.length]).toEqual([1, 0])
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
  class StrictSocket extends EventTarget {
    close = () => {}
    constructor(url: string) {
      super()
      if (!URL.canParse(url)) throw new SyntaxError('Invalid URL')
      opened.push(url)
    }
  }
  vi.stubGlobal('WebSocket', StrictSocket)
  const connection = new Connection()
  connection.urls = ['ws://one:none', 'ws://two']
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
  expect(tracks.removeStale(5000)).toEqual([])
  expect(tracks.removeStale(7000)).toEqual([bus, later])
  expect(tracks.latest).toEqual([sensor])
  expect([tracks.removeStale(9000, 9000), tracks.removeStale(9001, 9000)]).toEqual([[], [sensor]])
})
