import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import store from 'toolkit/store'
import copy from './copies'
import { leftKey, markPage, maySleep, ownKey, prefix, whileAlone } from './openPages'
import { isHere, userAt } from './whoIsHere'

/**
 * What another page needs to save some work, as JSON. Everyone who uses this browser can read it, so it must not
 * contain tokens or URLs with parameters.
 */
export interface KeptWork {
  /** Selects the module that can resume the work. */
  kind: string
  /**
   * The user who made it, or empty if no one was signed in. It is never shown to other users or sent under their name.
   */
  user: string
  /** The URL of the service that it is for. */
  address: string
}

export interface Keeping<T extends KeptWork> {
  address: string
  /** The current work, or null if there is nothing to lose anymore. This is also called while the user is typing. */
  read(): Omit<T, 'user' | 'address'> | null
  /** Called when the work isn't this page's anymore: its user has signed out, or another page has resumed it. */
  letGo(): void
  /** The user who made it on an earlier page. By default, the current user. */
  user?: string
}

export interface Kept extends Handle {
  /**
   * Whether the work may be sent now. If no one was signed in when it was made, it gets the name of a later user only
   * if that user asks to send it (`isAsked`).
   */
  maySend(isAsked?: boolean): boolean
}

interface Entry {
  user: string
  keeping: Keeping<KeptWork>
  /** The version in local storage, or null if there is nothing to lose. */
  written?: string | null
  /** The key under which it waits for its user. */
  leftAt?: string
}

/** Fires when the work that waits for users who aren't signed in has changed. */
export const news = new Evented<{ left: object }>()

/** Milliseconds between saves while the user is typing. A crash can lose that much. */
const pause = 500

const works = new Set<Entry>()
let listening: Handle | null = null
let isDue = false

/**
 * Makes the browser ask before the user leaves the page, until the handle is removed. If the page is closed anyway, the
 * work is there at the next start. It belongs to the current user.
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
    // A phone may discard a page in the background without another event.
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

/** Whether closing the page would lose something. */
export function hasWork(): boolean {
  return [...works].some((entry) => recordOf(entry))
}

/** Gives up work that isn't this page's anymore. If its user has signed out, it waits for that user. */
export function leaveToOthers(): void {
  forgetTaken()
  // Read all work first: `letGo` may clear a field that other work is read from.
  const left = [...works]
    .filter(({ user, keeping }) => user && !isHere(user, keeping.address))
    .map((entry) => ({ entry, record: recordOf(entry) }))
  for (const { entry, record } of left) {
    const key = leftKey()
    // If the browser can't store it, only this page has it.
    if (record && !save(key, [record])) continue
    works.delete(entry)
    entry.keeping.letGo()
    // A pending request may still save it.
    if (record) entry.leftAt = key
  }
  if (!left.length) return
  write()
  news.emit('left', {})
}

/** Resumes the work that closed pages of this application have left, if it fits. */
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
        // From here on, it belongs to this page, even if it can't be resumed.
        mine.push({ work, kept: keepWork<T>({ address, user, read: () => work, letGo() {} }) })
        return false
      })
      // If the page was only asleep, the empty list tells it that its work was taken.
      if (!open.has(key)) save(key, rest, maySleep(key))
    }
    return mine
  })
  for (const { work, kept } of found)
    try {
      await take(work)
      kept.remove()
    } catch (error) {
      // Another version may have written it. The other work can still be resumed.
      console.warn('Some unsaved work can’t be read.', error)
      kept.remove()
      save(leftKey(), [work])
    }
}

/** How much work waits for each user who isn't signed in. */
export async function countWaiting(): Promise<Map<string, number>> {
  const counts = new Map<string, number>()
  const left = await whileAlone((open) => otherKeys().flatMap((key) => (open.has(key) ? [] : listAt(key))))
  for (const work of left) if (!isReady(work)) counts.set(work.user, (counts.get(work.user) ?? 0) + 1)
  return counts
}

/** The kinds of work that other pages have, whether they are open or not. */
export function keptKinds(): Set<string> {
  return new Set(otherKeys().flatMap((key) => listAt(key).map(({ kind }) => kind)))
}

/** Work that was made without signing in is offered to the next user. */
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

/** Earlier versions stored the URL with the layer's ID. */
function listAt<T extends KeptWork>(key: string): T[] {
  const list = store.get<(T & { layer?: { address?: string } })[]>(key) ?? []
  return list.map((work) => ({ ...work, address: work.address ?? work.layer?.address ?? '' }))
}

function recordOf({ user, keeping }: Entry): KeptWork | null {
  const work = keeping.read()
  return work && { ...work, user, address: keeping.address }
}

/** Stores the current state of all work in the browser. */
export function write(): void {
  forgetTaken()
  const records = [...works].map((entry) => ({ entry, record: recordOf(entry) }))
  const isSaved = save(
    ownKey,
    records.flatMap(({ record }) => record ?? []),
  )
  if (isSaved) for (const { entry, record } of records) entry.written = record && JSON.stringify(record)
}

/** Gives up work that another page has resumed while this one was asleep or too busy to respond. */
function forgetTaken(): void {
  const there = store.get<KeptWork[]>(ownKey)
  // If the user has cleared local storage, no other page has taken anything.
  if (!there) return
  const texts = new Set(there.map((work) => JSON.stringify(work)))
  for (const entry of works) {
    if (!entry.written || texts.has(entry.written)) continue
    works.delete(entry)
    entry.keeping.letGo()
  }
}

/** Stores a list of work. An empty list is removed, unless `isTold`: then it tells a page that its work was taken. */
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
