import { substitute } from 'corvane/lang'
import jsapi from 'corvane/nls/jsapi'
import type { CancellablePromise } from 'corvane/request'
import { escapeHTML } from 'toolkit/template'
import Message from '../controls/Message'
import ExportProgress from './ExportProgress'

/** What an export hears and tells on its way. */
export interface Course {
  signal: AbortSignal
  /** How many records there will be. */
  expect(total: number): void
  /** That many more are done. */
  advance(count: number): void
  /** That the service keeps the others back. */
  lack(): void
}

/** For a text that is wanted by itself: nobody would hear that it is a part. */
export const inSilence: Course = {
  signal: new AbortController().signal,
  expect: () => undefined,
  advance: () => undefined,
  lack() {
    throw new Error(jsapi.layers.partOfResult)
  },
}

/** Exports shorter than this need no progress, in milliseconds. */
const patience = 400

/**
 * Runs an export before the user's eyes: with its progress if it takes a while, and a message if it fails. The user
 * or the caller may cancel it.
 */
export default function runExport(
  fileName: string,
  run: (course: Course) => Promise<void>,
): CancellablePromise<void> {
  const stop = new AbortController()
  const cancel = (reason?: Error) =>
    stop.abort(reason ?? new DOMException('The export was canceled.', 'AbortError'))
  const progress = new ExportProgress({ fileName, onCancel: () => cancel() })
  const timer = setTimeout(() => progress.show(), patience)

  const course: Course = {
    signal: stop.signal,
    expect: (total) => progress.expect(total),
    advance: (count) => progress.advance(count),
    lack: () => void new Message({ titleLabel: escapeHTML(fileName), text: jsapi.layers.partOfResult }),
  }
  // What fails at its very start fails like all else.
  const result = (async () => run(course))()
    .catch((error: Error) => {
      if (!stop.signal.aborted) tell(fileName, error)
      throw error
    })
    .finally(() => {
      clearTimeout(timer)
      progress.destroy()
    })
  // The user knows; callers may want to as well, but needn't.
  result.catch(() => undefined)
  return Object.assign(result, { cancel })
}

function tell(fileName: string, error: Error): void {
  console.error(`${fileName} could not be exported.`, error)
  const text = kestoNls.exportTo.failed
  new Message({ text: substitute({ fileName, reason: error.message }, text) })
}

/** A long list in parts, between which the page gets to draw and to listen. */
export async function* inParts<T>(list: T[], { signal, expect }: Course): AsyncGenerator<T[]> {
  const size = 2000
  expect(list.length)
  for (let at = 0; at < list.length; at += size) {
    if (at) await new Promise((resolve) => setTimeout(resolve))
    signal.throwIfAborted()
    yield list.slice(at, at + size)
  }
}
