import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import store from 'toolkit/store'
import copy from './copies'
import { leftKey, markPage, maySleep, ownKey, prefix, whileAlone } from './openPages'
import { isHere, userAt } from './whoIsHere'

/**
 * What it takes to save some work from another page, as JSON. Whoever uses this browser can read it: no token and
 * no address with parameters belongs in it.
 */
export interface KeptWork {
  /** Tells those who can go on with it. */
  kind: string
  /** Who made it; empty for nobody. It is shown and sent to nobody else. */
  user: string
  /** The service that it is for. */
  address: string
}

export interface Keeping<T extends KeptWork> {
  address: string
  /** Gives the work as it is then, null when there is nothing to lose any more. It is asked in the middle of a word. */
  read(): Omit<T, 'user' | 'address'> | null
  /** It isn't this page's any more: whoever made it has signed out, or another page has gone on with it. */
  letGo(): void
  /** Who made it on an earlier page; else it is whoever is signed in now. */
  user?: string
}

export interface Kept extends Handle {
  /**
   * Whether it may be sent now. Whoever signs in after they have made something gives it their name by asking for it
   * (`isAsked`), and by nothing else.
   */
  maySend(isAsked?: boolean): boolean
}

interface Entry {
  user: string
  keeping: Keeping<KeptWork>
  /** As the browser's store has it; null while there is nothing to lose. */
  written?: string | null
  /** Where it waits for whoever made it. */
  leftAt?: string
}

/** Tells when something was left for somebody who isn't signed in, or isn't any more. */
export const news = new Evented<{ left: object }>()

/** Milliseconds of typing that a page may lose that crashes. */
const pause = 500

const works = new Set<Entry>()
let listening: Handle | null = null
let isDue = false

/**
 * Until its handle is removed, the page isn't left without a question; should it go all the same, the work is there
 * at the next start. It belongs to whoever is signed in now.
 */
export default function keepWork<T extends KeptWork>(keeping: Keeping<T>): Kept {
  const entry: Entry = { user: keeping.user ?? userAt(keeping.address), keeping }
  works.add(entry)
  write()
  markPage()
  listening ??= handles(
    listen(window, 'beforeunload', (event) => hasWork() && event.preventDefault()),
    listen(document, 'input', writeSoon, { capture: true }),
    listen(document, 'click', writeSoon, { capture: true }),
    // A phone may discard a page in the background without another word.
    listen(document, 'visibilitychange', write),
    listen(window, 'pagehide', write),
    listen(window, 'pageshow', write),
    listen(window, 'storage', (event) => (event as Partial<StorageEvent>).key === ownKey && write()),
  )
  return {
    maySend(isAsked = true) {
      leaveToOthers()
      if (!works.has(entry)) return false
      const { address } = keeping
      if (isAsked && !entry.user) entry.user = userAt(address)
      return isHere(entry.user, address)
    },
    remove() {
      if (entry.leftAt) {
        store.remove(entry.leftAt)
        news.emit('left', {})
      }
      if (!works.delete(entry)) return
      write()
      if (works.size) return
      listening?.remove()
      listening = null
    },
  }
}

function writeSoon(): void {
  if (isDue) return
  isDue = true
  setTimeout(() => {
    isDue = false
    write()
  }, pause)
}

/** Whether something would be lost if the page were left for good. */
export function hasWork(): boolean {
  return [...works].some((entry) => recordOf(entry))
}

/** Lets go of what isn't this page's any more: what belongs to somebody who has signed out waits for them. */
export function leaveToOthers(): void {
  forgetTaken()
  // What one lets go of may be what another has: a value in its field.
  const left = [...works]
    .filter(({ user, keeping }) => user && !isHere(user, keeping.address))
    .map((entry) => ({ entry, record: recordOf(entry) }))
  for (const { entry, record } of left) {
    const key = leftKey()
    // Where the browser keeps nothing, it is only here.
    if (record && !save(key, [record])) continue
    works.delete(entry)
    entry.keeping.letGo()
    // What was on its way may still arrive.
    if (record) entry.leftAt = key
  }
  if (!left.length) return
  write()
  news.emit('left', {})
}

/** Goes on with what pages of this application have left when they went, as far as it fits. */
export async function takeKept<T extends KeptWork>(
  fits: (work: T) => boolean,
  take: (work: T) => unknown,
): Promise<void> {
  const found = await whileAlone((open) => {
    const mine: { work: T; kept: Kept }[] = []
    for (const key of otherKeys()) {
      const all = open.has(key) ? [] : listAt<T>(key)
      const rest = all.filter((work) => {
        const { user, address } = work
        if (!isReady(work) || !fits(work)) return true
        // From here on it is this page's, whatever happens to it.
        mine.push({ work, kept: keepWork<T>({ address, user, read: () => work, letGo() {} }) })
        return false
      })
      // A page that only slept finds out so that it hasn't got them any more.
      if (!open.has(key)) save(key, rest, maySleep(key))
    }
    return mine
  })
  for (const { work, kept } of found)
    try {
      await take(work)
      kept.remove()
    } catch (error) {
      // Another version may have written it; what others have left doesn't wait for that.
      console.warn('Some unsaved work can’t be read.', error)
      kept.remove()
      save(leftKey(), [work])
    }
}

/** How much waits for people who aren't signed in. */
export async function countWaiting(): Promise<Map<string, number>> {
  const counts = new Map<string, number>()
  const left = await whileAlone((open) => otherKeys().flatMap((key) => (open.has(key) ? [] : listAt(key))))
  for (const work of left) if (!isReady(work)) counts.set(work.user, (counts.get(work.user) ?? 0) + 1)
  return counts
}

/** Of all that other pages have, whether they are open or not. */
export function keptKinds(): Set<string> {
  return new Set(otherKeys().flatMap((key) => listAt(key).map(({ kind }) => kind)))
}

/** What nobody signed is offered to whoever comes next. */
function isReady({ user, address }: KeptWork): boolean {
  return !user || isHere(user, address)
}

function otherKeys(): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(prefix) && key !== ownKey)
  } catch {
    return []
  }
}

/** Earlier versions wrote the address beside the layer's id. */
function listAt<T extends KeptWork>(key: string): T[] {
  const list = store.get<(T & { layer?: { address?: string } })[]>(key) ?? []
  return list.map((work) => ({ ...work, address: work.address ?? work.layer?.address ?? '' }))
}

function recordOf({ user, keeping }: Entry): KeptWork | null {
  const work = keeping.read()
  return work && { ...work, user, address: keeping.address }
}

/** Has the browser keep all of it as it is by now. */
export function write(): void {
  forgetTaken()
  const records = [...works].map((entry) => ({ entry, record: recordOf(entry) }))
  const isSaved = save(
    ownKey,
    records.flatMap(({ record }) => record ?? []),
  )
  if (isSaved) for (const { entry, record } of records) entry.written = record && JSON.stringify(record)
}

/** Another page may have gone on with what this one had while it slept, or was too busy to answer. */
function forgetTaken(): void {
  const there = store.get<KeptWork[]>(ownKey)
  // Where somebody has emptied the browser's store, nobody has taken anything.
  if (!there) return
  const texts = new Set(there.map((work) => JSON.stringify(work)))
  for (const entry of works) {
    if (!entry.written || texts.has(entry.written)) continue
    works.delete(entry)
    entry.keeping.letGo()
  }
}

/** An empty list stands there only if that says something. */
function save(key: string, kept: KeptWork[], isTold = false): boolean {
  try {
    if (!kept.length && !isTold) store.remove(key)
    else if (JSON.stringify(store.get(key)) === JSON.stringify(kept)) return true
    else store.set(key, kept)
    copy(key, kept)
    return true
  } catch (error) {
    console.warn('This browser can’t store any more unsaved work.', error)
    return false
  }
}
