import applicationKey from 'toolkit/applicationKey'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import store from 'toolkit/store'

/**
 * What it takes to save some work from another page, as JSON. Whoever uses this browser can read it: no token and
 * no address with parameters belongs in it.
 */
export interface KeptWork {
  kind: string
  /** Who is signed in at the service that it is for; empty for nobody. It is taken up for nobody else. */
  user: string
}

const prefix = `unsaved ${applicationKey()} `
/** Each page has its own, so that two of them don't send the same. */
const ownKey = prefix + Math.random().toString(36).slice(2)
const works = new Set<() => KeptWork | null>()
let listening: Handle | null = null
let isMarked = false

/**
 * Until its handle is removed, the page isn't left without a question; should it go all the same, the work is there
 * at the next start. `read` gives it as it is then, null when there is nothing to lose any more.
 */
export default function keepWork(read: () => KeptWork | null): Handle {
  works.add(read)
  write()
  markPage()
  listening ??= handles(
    listen(window, 'beforeunload', (event) => hasWork() && event.preventDefault()),
    // A phone may discard a page in the background without another word.
    listen(document, 'visibilitychange', write),
    listen(window, 'pagehide', write),
  )
  return {
    remove() {
      if (!works.delete(read)) return
      write()
      if (works.size) return
      listening?.remove()
      listening = null
    },
  }
}

/** Whether something would be lost if the page were left for good. */
export function hasWork(): boolean {
  return list().length > 0
}

/** Hands over the work of pages of this application that have gone. What `take` gives back stays for another time. */
export async function takeKept(take: (works: KeptWork[]) => Promise<KeptWork[]>): Promise<void> {
  for (const key of otherKeys())
    try {
      await whenGone(key, async () => save(key, await take(store.get<KeptWork[]>(key) ?? [])))
    } catch (error) {
      // Another version may have written it; what others have left doesn't wait for that.
      console.warn('Some unsaved work can’t be read.', error)
    }
}

export function hasKept(): boolean {
  return otherKeys().length > 0
}

function otherKeys(): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(prefix) && key !== ownKey)
  } catch {
    return []
  }
}

function list(): KeptWork[] {
  return [...works].flatMap((read) => read() ?? [])
}

function write(): void {
  save(ownKey, list())
}

function save(key: string, kept: KeptWork[]): void {
  try {
    if (kept.length) store.set(key, kept)
    else store.remove(key)
  } catch (error) {
    console.warn('This browser keeps nothing that is unsaved, or no more of it.', error)
  }
}

/** Browsers have locks only on pages that came safely; elsewhere every other page counts as gone. */
const locks = navigator.locks as LockManager | undefined

/** Says to other pages that this one is there, as long as it is. */
function markPage(): void {
  if (isMarked) return
  isMarked = true
  // A browser that keeps nothing has none either.
  locks?.request(ownKey, () => new Promise(() => {})).catch(() => {})
}

async function whenGone(key: string, act: () => Promise<void>): Promise<void> {
  if (!locks) await act()
  else await locks.request(key, { ifAvailable: true }, (lock) => (lock ? act() : undefined))
}
