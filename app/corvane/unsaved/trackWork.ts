import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import store from 'toolkit/store'
import backUp from './backUp'
import { announcePage, createOrphanKey, mayBeAsleep, ownKey, prefix, withPageLock } from './openPages'
import { getSignedInUser, isSignedIn } from './signedInUsers'

/**
 * What another page needs to save some work, as JSON. Everyone who uses this browser can read it, so it must not
 * contain tokens or URLs with parameters.
 */
export interface UnsavedWork {
  /** Selects the module that can resume the work. */
  kind: string
  /**
   * The user who made it, or empty if no one was signed in. It is never shown to other users or sent under their name.
   */
  user: string
  /** The URL of the service that it is for. */
  address: string
}

export interface WorkSource<T extends UnsavedWork> {
  address: string
  /** The current work, or null if there is nothing to lose anymore. This is also called while the user is typing. */
  read(): Omit<T, 'user' | 'address'> | null
  /** Called when the work isn't this page's anymore: its user has signed out, or another page has resumed it. */
  release(): void
  /** The user who made it on an earlier page. By default, the current user. */
  user?: string
}

export interface TrackedWork extends Handle {
  /**
   * Whether the work may be sent now. If no one was signed in when it was made, it gets the name of a later user only
   * if that user asks to send it (`isManual`).
   */
  canSend(isManual?: boolean): boolean
}

interface Entry {
  user: string
  source: WorkSource<UnsavedWork>
  /** The version in local storage, or null if there is nothing to lose. */
  savedJson?: string | null
  /** The key under which it waits for its user. */
  waitingKey?: string
}

/** Fires when the work that waits for users who aren't signed in has changed. */
export const workEvents = new Evented<{ change: object }>()

/** Milliseconds between saves while the user is typing. A crash can lose that much. */
const saveInterval = 500

const entries = new Set<Entry>()
let listeners: Handle | null = null
let isSaveScheduled = false

/**
 * Makes the browser ask before the user leaves the page, until the handle is removed. If the page is closed anyway, the
 * work is there at the next start. It belongs to the current user.
 */
export default function trackWork<T extends UnsavedWork>(source: WorkSource<T>): TrackedWork {
  const entry: Entry = { user: source.user ?? getSignedInUser(source.address), source }
  entries.add(entry)
  saveAll()
  announcePage()
  listeners ??= handles(
    listen(window, 'beforeunload', (event) => hasUnsavedWork() && event.preventDefault()),
    listen(document, 'input', scheduleSave, { capture: true }),
    listen(document, 'click', scheduleSave, { capture: true }),
    // A phone may discard a page in the background without another event.
    listen(document, 'visibilitychange', saveAll),
    listen(window, 'pagehide', saveAll),
    listen(window, 'pageshow', saveAll),
    listen(window, 'storage', (event) => (event as Partial<StorageEvent>).key === ownKey && saveAll()),
  )
  return {
    canSend(isManual = true) {
      releaseOthersWork()
      if (!entries.has(entry)) return false
      const { address } = source
      if (isManual && !entry.user) entry.user = getSignedInUser(address)
      return isSignedIn(entry.user, address)
    },
    remove() {
      if (entry.waitingKey) {
        store.remove(entry.waitingKey)
        workEvents.emit('change', {})
      }
      if (!entries.delete(entry)) return
      saveAll()
      if (entries.size) return
      listeners?.remove()
      listeners = null
    },
  }
}

function scheduleSave(): void {
  if (isSaveScheduled) return
  isSaveScheduled = true
  setTimeout(() => {
    isSaveScheduled = false
    saveAll()
  }, saveInterval)
}

/** Whether closing the page would lose something. */
export function hasUnsavedWork(): boolean {
  return [...entries].some((entry) => recordOf(entry))
}

/** Gives up work that isn't this page's anymore. If its user has signed out, it waits for that user. */
export function releaseOthersWork(): void {
  releaseTakenWork()
  // Read all work first: `release` may clear a field that other work is read from.
  const orphaned = [...entries]
    .filter(({ user, source }) => user && !isSignedIn(user, source.address))
    .map((entry) => ({ entry, record: recordOf(entry) }))
  for (const { entry, record } of orphaned) {
    const key = createOrphanKey()
    // If the browser can't store it, only this page has it.
    if (record && !save(key, [record])) continue
    entries.delete(entry)
    entry.source.release()
    // A pending request may still save it.
    if (record) entry.waitingKey = key
  }
  if (!orphaned.length) return
  saveAll()
  workEvents.emit('change', {})
}

/** Resumes the work that closed pages of this application have left, if `isMatch` accepts it. */
export async function claimWork<T extends UnsavedWork>(
  isMatch: (work: T) => boolean,
  resume: (work: T) => unknown,
): Promise<void> {
  const claimed = await withPageLock((openPageKeys) => {
    const matches: { work: T; tracked: TrackedWork }[] = []
    for (const key of findOtherKeys()) {
      const saved = openPageKeys.has(key) ? [] : readWork<T>(key)
      const remaining = saved.filter((work) => {
        const { user, address } = work
        if (!isReady(work) || !isMatch(work)) return true
        // From here on, it belongs to this page, even if it can't be resumed.
        matches.push({ work, tracked: trackWork<T>({ address, user, read: () => work, release() {} }) })
        return false
      })
      // If the page was only asleep, the empty list tells it that its work was taken.
      if (!openPageKeys.has(key)) save(key, remaining, mayBeAsleep(key))
    }
    return matches
  })
  for (const { work, tracked } of claimed)
    try {
      await resume(work)
      tracked.remove()
    } catch (error) {
      // Another version may have written it. The other work can still be resumed.
      console.warn('Some unsaved work can’t be read.', error)
      tracked.remove()
      save(createOrphanKey(), [work])
    }
}

/** How much work waits for each user who isn't signed in. */
export async function countWaiting(): Promise<Map<string, number>> {
  const counts = new Map<string, number>()
  const storedWork = await withPageLock((openPageKeys) =>
    findOtherKeys().flatMap((key) => (openPageKeys.has(key) ? [] : readWork(key))),
  )
  for (const work of storedWork) if (!isReady(work)) counts.set(work.user, (counts.get(work.user) ?? 0) + 1)
  return counts
}

/** The kinds of unsaved work that other pages have stored, whether they are open or not. */
export function findStoredKinds(): Set<string> {
  return new Set(findOtherKeys().flatMap((key) => readWork(key).map(({ kind }) => kind)))
}

/** Work that was made without signing in is offered to the next user. */
function isReady({ user, address }: UnsavedWork): boolean {
  return !user || isSignedIn(user, address)
}

function findOtherKeys(): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(prefix) && key !== ownKey)
  } catch {
    return []
  }
}

/** Earlier versions stored the URL with the layer's ID. */
function readWork<T extends UnsavedWork>(key: string): T[] {
  const list = store.get<(T & { layer?: { address?: string } })[]>(key) ?? []
  return list.map((work) => ({ ...work, address: work.address ?? work.layer?.address ?? '' }))
}

function recordOf({ user, source }: Entry): UnsavedWork | null {
  const work = source.read()
  return work && { ...work, user, address: source.address }
}

/** Stores the current state of all work in the browser. */
export function saveAll(): void {
  releaseTakenWork()
  const records = [...entries].map((entry) => ({ entry, record: recordOf(entry) }))
  const isSaved = save(
    ownKey,
    records.flatMap(({ record }) => record ?? []),
  )
  if (isSaved) for (const { entry, record } of records) entry.savedJson = record && JSON.stringify(record)
}

/** Gives up work that another page has resumed while this one was asleep or too busy to respond. */
function releaseTakenWork(): void {
  const stored = store.get<UnsavedWork[]>(ownKey)
  // If the user has cleared local storage, no other page has taken anything.
  if (!stored) return
  const storedTexts = new Set(stored.map((work) => JSON.stringify(work)))
  for (const entry of entries) {
    if (!entry.savedJson || storedTexts.has(entry.savedJson)) continue
    entries.delete(entry)
    entry.source.release()
  }
}

/**
 * Stores a list of work. An empty list is removed, unless `keepsEmptyList`: then it tells a page that its work was
 * taken.
 */
function save(key: string, records: UnsavedWork[], keepsEmptyList = false): boolean {
  try {
    if (!records.length && !keepsEmptyList) store.remove(key)
    else if (JSON.stringify(store.get(key)) === JSON.stringify(records)) return true
    else store.set(key, records)
    backUp(key, records)
    return true
  } catch (error) {
    console.warn('This browser can’t store any more unsaved work.', error)
    return false
  }
}
