import applicationKey from 'toolkit/applicationKey'
import openChannel from 'toolkit/openChannel'

/** Each page of this application stores its work under its own key, which starts with this. */
export const prefix = `unsaved ${applicationKey()} `
/** Contains the time when the page was opened. */
export const ownKey = `${prefix}${Date.now()} ${randomText()}`

/** Milliseconds for open pages to respond. A page that is busy for longer finds out later that its work was taken. */
const responseTimeout = 2000

/** Browsers only support locks on secure pages. Other pages send each other messages. */
const locks = navigator.locks as LockManager | undefined
const channel = locks ? null : openChannel(prefix)

interface PageMessage {
  from: string
  /** Whether the page is about to take work that others have left. */
  isTaking: boolean
  isQuestion?: boolean
}

/** The number of `findOpenPages` calls in progress. */
let activeSearches = 0
let isAnnounced = false

channel?.addEventListener('message', ({ data }: MessageEvent<PageMessage>) => {
  if (data.isQuestion) broadcast({ from: ownKey, isTaking: activeSearches > 0 })
})

/** A key for work that no page owns anymore. */
export function createOrphanKey(): string {
  return `${prefix}left ${randomText()}`
}

function randomText(): string {
  return Math.random().toString(36).slice(2)
}

/** Whether the page with this key may still be asleep. */
export function mayBeAsleep(key: string): boolean {
  const openedAt = Number.parseInt(key.slice(prefix.length), 10)
  return Date.now() - openedAt < 30 * 24 * 3600 * 1000
}

/** Lets other pages know that this one is open, until it closes. */
export function announcePage(): void {
  if (isAnnounced) return
  isAnnounced = true
  // Browsers that block storage don't allow locks, either.
  locks?.request(ownKey, () => new Promise(() => {})).catch(() => {})
}

/** Calls `action` with the keys of all open pages, while no other page does the same. */
export async function withPageLock<T>(action: (openPageKeys: Set<string>) => T): Promise<T> {
  if (!locks) return action(await findOpenPages())
  return locks.request(prefix, async () => {
    const { held = [], pending = [] } = await locks.query()
    return action(new Set([...held, ...pending].map(({ name }) => name!)))
  })
}

/** Finds the open pages. If several pages ask at once, the oldest one goes first. */
async function findOpenPages(): Promise<Set<string>> {
  const openPageKeys = new Set<string>()
  let isFirst = true
  const handleMessage = ({ data }: MessageEvent<PageMessage>) => {
    openPageKeys.add(data.from)
    if (data.isTaking && data.from < ownKey) isFirst = false
  }
  activeSearches++
  channel?.addEventListener('message', handleMessage)
  broadcast({ from: ownKey, isTaking: true, isQuestion: true })
  await new Promise((resolve) => setTimeout(resolve, responseTimeout))
  channel?.removeEventListener('message', handleMessage)
  activeSearches--
  return isFirst ? openPageKeys : findOpenPages()
}

function broadcast(message: PageMessage): void {
  channel?.postMessage(message)
}
