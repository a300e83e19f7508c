import applicationKey from 'toolkit/applicationKey'
import store from 'toolkit/store'
import { afterEach, expect, it, vi } from 'vitest'
import kernel from '../kernel'
import copy, { restore } from './copies'
import keepWork, { countWaiting, hasWork, type KeptWork, leaveToOthers, takeKept, write } from './keepWork'
import { ownKey } from './openPages'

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

function keep(kind: string) {
  const letGo = vi.fn()
  return { letGo, kept: keepWork({ address, read: () => ({ kind }), letGo }) }
}

/** The work that the current user can resume. */
async function take(): Promise<string[]> {
  const taken: string[] = []
  await takeKept(
    () => true,
    ({ kind, user }) => taken.push(`${kind} ${user}`),
  )
  return taken.sort()
}

it('work of one page can be resumed even if that of another can’t be read', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const pages = ['a', 'b', 'c']
  for (const kind of pages) store.set(prefix + kind, [{ kind, user: '', address }])
  const taken: string[] = []
  const takeAll = () =>
    takeKept(
      ({ kind }) => kind !== 'c',
      ({ kind }) => {
        if (kind === 'b' && !taken.includes('b')) throw new TypeError(`It has no layer. ${taken.push('b')}`)
        taken.push(kind)
      },
    )
  await takeAll()
  expect([taken, warn.mock.calls.length, hasWork()]).toEqual([['a', 'b'], 1, false])
  await takeAll()
  expect(taken).toEqual(['a', 'b', 'b'])
  expect(store.get<KeptWork[]>(`${prefix}c`)).toHaveLength(1)
})

it('work waits for the user who made it, no matter who signs in next', async () => {
  signIn('ann')
  const { kept, letGo } = keep('lamp')
  const arrived = keep('photo')
  expect([kept.maySend(), hasWork()]).toEqual([true, true])
  kernel.id.destroyCredentials()
  expect([kept.maySend(), letGo.mock.calls.length, hasWork()]).toEqual([false, 1, false])
  // This work was still being sent, and has now arrived.
  arrived.kept.remove()

  signIn('bob')
  expect([await take(), [...(await countWaiting())]]).toEqual([[], [['ann', 1]]])
  kernel.id.destroyCredentials()
  expect(await take()).toEqual([])
  signIn('Ann')
  expect([await take(), [...(await countWaiting())]]).toEqual([['lamp ann'], []])
})

it('typed text is stored after short pauses, as long as there is unsaved work', async () => {
  let text = 'H'
  const type = (more: string) => {
    text += more
    document.body.dispatchEvent(new Event('input', { bubbles: true }))
  }
  const read = vi.fn(() => ({ kind: text }))
  const kept = keepWork({ address, read, letGo() {} })
  for (const more of ['o', 'l', 'e']) type(more)
  expect(read).toHaveBeenCalledTimes(1)
  await vi.waitUntil(() => store.get<KeptWork[]>(ownKey)![0]!.kind === 'Hole')
  expect(read).toHaveBeenCalledTimes(2)
  kept.remove()
  type('s')
  expect(store.get(ownKey)).toBeUndefined()
})

it("work that was submitted in the meantime isn't mistaken for work that another page has taken", () => {
  let isTyped = true
  const letGo = vi.fn()
  const typed = keepWork({ address, read: () => (isTyped ? { kind: 'typed' } : null), letGo })
  isTyped = false
  const { kept } = keep('handed in')
  write()
  expect(letGo).not.toHaveBeenCalled()
  for (const { remove } of [typed, kept]) remove()
})

it('work survives a crash before the browser has written local storage to the disk', async () => {
  const key = `${prefix}1 ended`
  const [lamp, photo] = ['lamp', 'photo'].map((kind) => [{ kind, user: '', address }])
  const startAgain = async (disk: object) => {
    localStorage.clear()
    Object.assign(localStorage, disk)
    await restore()
    return store.get(key)
  }
  const empty = { ...localStorage }
  store.set(key, lamp)
  copy(key, lamp!)
  const withLamp = { ...localStorage }
  await vi.waitUntil(async () => (await startAgain(empty)) !== undefined)
  expect(store.get(key)).toEqual(lamp)
  // If only the page crashed, local storage has the latest version.
  expect(await startAgain({ ...withLamp, [key]: JSON.stringify(photo) })).toEqual(photo)
  copy(key, [])
  await vi.waitUntil(async () => (await startAgain(withLamp)) === undefined)
})

it('work of an unknown user gets a name only if the current user asks to send it', () => {
  const { kept } = keep('lamp')
  signIn('ann')
  expect([kept.maySend(false), kept.maySend(), kept.maySend(false)]).toEqual([false, true, true])
  kernel.id.destroyCredentials()
  expect(kept.maySend()).toBe(false)
})

it('a page gives up work that another page resumed while it slept', () => {
  const [lamp, photo] = [keep('lamp'), keep('photo')]
  const [, rest] = store.get<KeptWork[]>(ownKey)!
  store.set(ownKey, [rest])
  expect([lamp.kept.maySend(), photo.kept.maySend()]).toEqual([false, true])
  store.set(ownKey, [])
  window.dispatchEvent(new Event('pageshow'))
  expect([photo.letGo.mock.calls.length, store.get(ownKey)]).toEqual([1, undefined])

  // If the user clears local storage, no other page has taken the work.
  const { kept } = keep('bench')
  store.remove(ownKey)
  leaveToOthers()
  expect(kept.maySend()).toBe(true)
  kept.remove()
})
