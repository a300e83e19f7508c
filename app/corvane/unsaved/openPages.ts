import applicationKey from 'toolkit/applicationKey'
import openChannel from 'toolkit/openChannel'

/** Each page of this application stores its work under its own key, which starts with this. */
export const prefix = `unsaved ${applicationKey()} `
/** Contains the time when the page was opened. */
export const ownKey = `${prefix}${Date.now()} ${randomText()}`

/** Milliseconds for open pages to respond. A page that is busy for longer finds out later that its work was taken. */
const patience = 2000

/** Browsers only support locks on secure pages. Other pages send each other messages. */
const locks = navigator.locks as LockManager | undefined
const channel = locks ? null : openChannel(prefix)

interface Word {
  from: string
  /** Whether the page is about to take work that others have left. */
  isTaking: boolean
  isQuestion?: boolean
}

/** The number of `askOthers` calls in progress. */
let taking = 0
let isMarked = false

channel?.addEventListener('message', ({ data }: MessageEvent<Word>) => {
  if (data.isQuestion) say({ from: ownKey, isTaking: taking > 0 })
})

/** A new key for work that isn't any page's anymore. */
export function leftKey(): string {
  return `${prefix}left ${randomText()}`
}

function randomText(): string {
  return Math.random().toString(36).slice(2)
}

/** Whether the page with this key may still be asleep. */
export function maySleep(key: string): boolean {
  const begin = Number.parseInt(key.slice(prefix.length), 10)
  return Date.now() - begin < 30 * 24 * 3600 * 1000
}

/** Lets other pages know that this one is open, until it closes. */
export function markPage(): void {
  if (isMarked) return
  isMarked = true
  // Browsers that block storage don't allow locks, either.
  locks?.request(ownKey, () => new Promise(() => {})).catch(() => {})
}

/** Calls `act` with the keys of all open pages, while no other page does the same. */
export async function whileAlone<T>(act: (open: Set<string>) => T): Promise<T> {
  if (!locks) return act(await askOthers())
  return locks.request(prefix, async () => {
    const { held = [], pending = [] } = await locks.query()
    return act(new Set([...held, ...pending].map(({ name }) => name!)))
  })
}

/** Finds the open pages. If several pages ask at once, the oldest one goes first. */
async function askOthers(): Promise<Set<string>> {
  const open = new Set<string>()
  let isFirst = true
  const hear = ({ data }: MessageEvent<Word>) => {
    open.add(data.from)
    if (data.isTaking && data.from < ownKey) isFirst = false
  }
  taking++
  channel?.addEventListener('message', hear)
  say({ from: ownKey, isTaking: true, isQuestion: true })
  await new Promise((resolve) => setTimeout(resolve, patience))
  channel?.removeEventListener('message', hear)
  taking--
  return isFirst ? open : askOthers()
}

function say(word: Word): void {
  channel?.postMessage(word)
}
