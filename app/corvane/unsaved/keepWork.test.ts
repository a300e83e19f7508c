import applicationKey from 'toolkit/applicationKey'
import store from 'toolkit/store'
import { afterEach, expect, it, vi } from 'vitest'
import { hasKept, takeKept } from './keepWork'

const keyOf = (page: string) => `unsaved ${applicationKey()} ${page}`
const pages = ['a', 'b', 'c']

afterEach(() => {
  for (const page of pages) store.remove(keyOf(page))
  vi.restoreAllMocks()
})

it('goes on with what one page has left though that of another can’t be read', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  for (const kind of pages) store.set(keyOf(kind), [{ kind, user: '' }])
  const taken: string[] = []
  await takeKept(async ([work]) => {
    if (work!.kind === 'b') throw new TypeError('It has no layer.')
    taken.push(work!.kind)
    return []
  })
  expect([taken.sort(), warn.mock.calls.length]).toEqual([['a', 'c'], 1])
  expect([hasKept(), store.get(keyOf('b'))]).toEqual([true, [{ kind: 'b', user: '' }]])
})
