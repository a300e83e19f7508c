import { afterEach, expect, it, vi } from 'vitest'

// As on a page that was loaded over HTTP.
Object.defineProperty(navigator, 'locks', { value: undefined })
const { ownKey, prefix, withPageLock } = await import('./openPages')

const channels: BroadcastChannel[] = []
afterEach(() => {
  for (const channel of channels.splice(0)) channel.close()
})

/** Another page, which responds to messages. `isTaking` is true until it has taken the work it found. */
function openPage(key: string, isTaking = () => false) {
  const channel = new BroadcastChannel(prefix)
  channels.push(channel)
  channel.onmessage = ({ data }) => {
    if (data.isQuestion) channel.postMessage({ from: key, isTaking: isTaking() })
  }
  return key
}

it('without locks, pages ask each other which ones are open, and the oldest one goes first', async () => {
  const [other, older] = [openPage(`${prefix}9`), openPage(`${prefix}1`, () => !isDone)]
  let isDone = false
  const action = vi.fn((open: Set<string>) => [...open].sort())
  const result = withPageLock(action)
  await new Promise((resolve) => setTimeout(resolve, 2500))
  expect([action.mock.calls.length, older < ownKey]).toEqual([0, true])
  isDone = true
  expect(await result).toEqual([older, other])
})
