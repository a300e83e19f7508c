import applicationKey from 'toolkit/applicationKey'
import openChannel from 'toolkit/openChannel'

/** What each page of this application keeps stands under a key of its own. */
export const prefix = `unsaved ${applicationKey()} `
/** It begins with the time at which the page did. */
export const ownKey = `${prefix}${Date.now()} ${randomText()}`

/** Milliseconds for an open page to answer. One that is busy for longer finds out afterwards that it was left out. */
const patience = 2000

/** Browsers have locks only on pages that came safely; others ask each other. */
const locks = navigator.locks as LockManager | undefined
const channel = locks ? null : openChannel(prefix)

interface Word {
  from: string
  /** It is about to take what others have left. */
  isTaking: boolean
  isQuestion?: boolean
}

/** How often it asks just now. */
let taking = 0
let isMarked = false

channel?.addEventListener('message', ({ data }: MessageEvent<Word>) => {
  if (data.isQuestion) say({ from: ownKey, isTaking: taking > 0 })
})

/** For what no page has any more. */
export function leftKey(): string {
  return `${prefix}left ${randomText()}`
}

function randomText(): string {
  return Math.random().toString(36).slice(2)
}

/** Whether a page may still sleep that has its work there. */
export function maySleep(key: string): boolean {
  const begin = Number.parseInt(key.slice(prefix.length), 10)
  return Date.now() - begin < 30 * 24 * 3600 * 1000
}

/** Says to other pages that this one is there, as long as it is. */
export function markPage(): void {
  if (isMarked) return
  isMarked = true
  // A browser that keeps nothing has none either.
  locks?.request(ownKey, () => new Promise(() => {})).catch(() => {})
}

/** Does something while no other page does the same, and tells it the keys of the pages that are open. */
export async function whileAlone<T>(act: (open: Set<string>) => T): Promise<T> {
  if (!locks) return act(await askOthers())
  return locks.request(prefix, async () => {
    const { held = [], pending = [] } = await locks.query()
    return act(new Set([...held, ...pending].map(({ name }) => name!)))
  })
}

/** Of pages that begin at once, the oldest goes first. */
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
