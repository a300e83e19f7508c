import store from 'toolkit/store'
import { prefix, withPageLock } from './openPages'
import { withStore } from './StoredFile'

interface Copy {
  key: string
  work: object[]
  time: number
}

/** The key in local storage for the time of the latest copy. */
const timeKey = `last ${prefix}`
let lastWrite: Promise<unknown> = Promise.resolve()

/**
 * Copies work from local storage to IndexedDB. Browsers may write local storage to the disk only minutes later, so it
 * could be lost in a crash.
 */
export default function backUp(key: string, work: object[]): void {
  const time = Math.max(Date.now(), (store.get<number>(timeKey) ?? 0) + 1)
  store.set(timeKey, time)
  const write = () => withStore((copies) => copies.put({ key, work, time }, key))
  // Without IndexedDB, there is still local storage.
  lastWrite = lastWrite.then(write).catch(() => {})
}

/** Restores what local storage has lost. */
export async function restore(): Promise<void> {
  const lastTime = store.get<number>(timeKey) ?? 0
  const range = IDBKeyRange.bound(prefix, `${prefix}\uffff`)
  const copies = await withStore<Copy[]>((objectStore) => objectStore.getAll(range)).catch(() => [])
  if (!copies.length) return
  await withPageLock((openPageKeys) => {
    for (const { key, work, time } of copies) {
      if (openPageKeys.has(key)) continue
      if (time <= lastTime) {
        if (!store.get(key)) void withStore((objectStore) => objectStore.delete(key))
      } else if (work.length) store.set(key, work)
      else store.remove(key)
    }
  })
}
