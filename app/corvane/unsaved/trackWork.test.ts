import applicationKey from 'toolkit/applicationKey'
import store from 'toolkit/store'
import { afterEach, expect, it, vi } from 'vitest'
import kernel from '../kernel'
import backUp, { restore } from './backUp'
import { ownKey } from './openPages'
import trackWork, {
  claimWork,
  countWaiting,
  hasUnsavedWork,
  releaseOthersWork,
  saveAll,
  type UnsavedWork,
} from './trackWork'

const address = 'https://gis.example/server/rest/services/Lamps/FeatureServer/0'
const prefix = `unsaved ${applicationKey()} `
const keys = () => Object.keys(localStorage).filter((key) => key.startsWith(prefix))

afterEach(() => {
  kernel.id.destroyCredentials()
  for (const key of keys()) store.remove(key)
  vi.restoreAllMocks()
})

const signIn = (userId: string) =>
  kernel.id.registerToken({ server: 'https://gis.example/portal/sharing', token: userId, userId })

function track(kind: string) {
  const release = vi.fn()
  return { release, tracked: trackWork({ address, read: () => ({ kind }), release }) }
}

/** Takes over the work that the current user can resume, and lists it. */
async function claim(): Promise<string[]> {
  const claimed: string[] = []
  await claimWork(
    () => true,
    ({ kind, user }) => claimed.push(`${kind} ${user}`),
  )
  return claimed.sort()
}

it('work of one page can be resumed even if that of another can’t be read', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const pages = ['a', 'b', 'c']
  for (const kind of pages) store.set(prefix + kind, [{ kind, user: '', address }])
  const resumed: string[] = []
  const resumeAll = () =>
    claimWork(
      ({ kind }) => kind !== 'c',
      ({ kind }) => {
        if (kind === 'b' && !resumed.includes('b'))
          throw new TypeError(`It has no layer. ${resumed.push('b')}`)
        resumed.push(kind)
      },
    )
  await resumeAll()
  expect([resumed, warn.mock.calls.length, hasUnsavedWork()]).toEqual([['a', 'b'], 1, false])
  await resumeAll()
  expect(resumed).toEqual(['a', 'b', 'b'])
  expect(store.get<UnsavedWork[]>(`${prefix}c`)).toHaveLength(1)
})

it('work waits for the user who made it, no matter who signs in next', async () => {
  signIn('ann')
  const { tracked, release } = track('lamp')
  const sent = track('photo')
  expect([tracked.canSend(), hasUnsavedWork()]).toEqual([true, true])
  kernel.id.destroyCredentials()
  expect([tracked.canSend(), release.mock.calls.length, hasUnsavedWork()]).toEqual([false, 1, false])
  // This work was still being sent, and has now arrived.
  sent.tracked.remove()

  signIn('bob')
  expect([await claim(), [...(await countWaiting())]]).toEqual([[], [['ann', 1]]])
  kernel.id.destroyCredentials()
  expect(await claim()).toEqual([])
  signIn('Ann')
  expect([await claim(), [...(await countWaiting())]]).toEqual([['lamp ann'], []])
})

it('typed text is stored after short pauses, as long as there is unsaved work', async () => {
  let text = 'H'
  const type = (addition: string) => {
    text += addition
    document.body.dispatchEvent(new Event('input', { bubbles: true }))
  }
  const read = vi.fn(() => ({ kind: text }))
  const tracked = trackWork({ address, read, release() {} })
  for (const addition of ['o', 'l', 'e']) type(addition)
  expect(read).toHaveBeenCalledTimes(1)
  await vi.waitUntil(() => store.get<UnsavedWork[]>(ownKey)![0]!.kind === 'Hole')
  expect(read).toHaveBeenCalledTimes(2)
  tracked.remove()
  type('s')
  expect(store.get(ownKey)).toBeUndefined()
})

it("work that was submitted in the meantime isn't mistaken for work that another page has taken", () => {
  let isUnsaved = true
  const release = vi.fn()
  const typed = trackWork({ address, read: () => (isUnsaved ? { kind: 'typed' } : null), release })
  isUnsaved = false
  const { tracked } = track('handed in')
  saveAll()
  expect(release).not.toHaveBeenCalled()
  for (const { remove } of [typed, tracked]) remove()
})

it('work survives a crash before the browser has written local storage to the disk', async () => {
  const key = `${prefix}1 ended`
  const [lamp, photo] = ['lamp', 'photo'].map((kind) => [{ kind, user: '', address }])
  const restart = async (disk: object) => {
    localStorage.clear()
    Object.assign(localStorage, disk)
    await restore()
    return store.get(key)
  }
  const empty = { ...localStorage }
  store.set(key, lamp)
  backUp(key, lamp!)
  const withLamp = { ...localStorage }
  await vi.waitUntil(async () => (await restart(empty)) !== undefined)
  expect(store.get(key)).toEqual(lamp)
  // If only the page crashed, local storage has the latest version.
  expect(await restart({ ...withLamp, [key]: JSON.stringify(photo) })).toEqual(photo)
  backUp(key, [])
  await vi.waitUntil(async () => (await restart(withLamp)) === undefined)
})

it('work made before anyone signed in belongs to the current user only if that user asks to send it', () => {
  const { tracked } = track('lamp')
  signIn('ann')
  expect([tracked.canSend(false), tracked.canSend(), tracked.canSend(false)]).toEqual([false, true, true])
  kernel.id.destroyCredentials()
  expect(tracked.canSend()).toBe(false)
})

it('a page gives up work that another page resumed while it slept', () => {
  const [lamp, photo] = [track('lamp'), track('photo')]
  const [, rest] = store.get<UnsavedWork[]>(ownKey)!
  store.set(ownKey, [rest])
  expect([lamp.tracked.canSend(), photo.tracked.canSend()]).toEqual([false, true])
  store.set(ownKey, [])
  window.dispatchEvent(new Event('pageshow'))
  expect([photo.release.mock.calls.length, store.get(ownKey)]).toEqual([1, undefined])

  // If the user clears local storage, no other page has taken the work.
  const { tracked } = track('bench')
  store.remove(ownKey)
  releaseOthersWork()
  expect(tracked.canSend()).toBe(true)
  tracked.remove()
})
