import store from 'toolkit/store'
import { inStore } from './KeptFile'
import { prefix, whileAlone } from './openPages'

interface Copy {
  key: string
  work: object[]
  time: number
}

/** When the last copy was made, as far as the plain store knows. */
const timeKey = `last ${prefix}`
let last: Promise<unknown> = Promise.resolve()

/**
 * Browsers write their plain store to the disk when they see fit, minutes later. What stands there under a key also
 * goes to their database, should the whole browser end before.
 */
export default function copy(key: string, work: object[]): void {
  const time = Math.max(Date.now(), (store.get<number>(timeKey) ?? 0) + 1)
  store.set(timeKey, time)
  const put = () => inStore((copies) => copies.put({ key, work, time }, key))
  // Without a database there is the plain store.
  last = last.then(put).catch(() => {})
}

/** Brings back what the plain store has lost. */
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
