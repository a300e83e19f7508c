import store from 'toolkit/store'
import { inStore } from './KeptFile'
import { prefix, whileAlone } from './openPages'

interface Copy {
  key: string
  work: object[]
  time: number
}

/** The key in local storage for the time of the latest copy. */
const timeKey = `last ${prefix}`
let last: Promise<unknown> = Promise.resolve()

/**
 * Copies work from local storage to IndexedDB. Browsers may write local storage to the disk only minutes later, so it
 * could be lost in a crash.
 */
export default function copy(key: string, work: object[]): void {
  const time = Math.max(Date.now(), (store.get<number>(timeKey) ?? 0) + 1)
  store.set(timeKey, time)
  const put = () => inStore((copies) => copies.put({ key, work, time }, key))
  // Without IndexedDB, there is still local storage.
  last = last.then(put).catch(() => {})
}

/** Restores what local storage has lost. */
export async function restore(): Promise<void> {
  const known = store.get<number>(timeKey) ?? 0
  const range = IDBKeyRange.bound(prefix, `${prefix}\uffff`)
  const copies = await inStore<Copy[]>((all) => all.getAll(range)).catch(() => [])
  if (!copies.length) return
  await whileAlone((open) => {
    for (const { key, work, time } of copies) {
      if (open.has(key)) continue
      if (time <= known) {
        if (!store.get(key)) void inStore((all) => all.delete(key))
      } else if (work.length) store.set(key, work)
      else store.remove(key)
    }
  })
}
