import { substitute } from 'corvane/lang'
import jsapi from 'corvane/nls/jsapi'
import type { CancellablePromise } from 'corvane/request'
import { escapeHTML } from 'toolkit/template'
import Message from '../controls/Message'
import ExportProgress from './ExportProgress'

/** Passed to a running export, which reports its progress here, and stops when `signal` is aborted. */
export interface Course {
  signal: AbortSignal
  /** Sets the total number of records. */
  expect(total: number): void
  /** Adds to the number of finished records. */
  advance(count: number): void
  /** Reports that the service doesn't return the remaining records. */
  lack(): void
}

/** For callers that only need the text. An incomplete result is an error, because nobody would be notified about it. */
export const inSilence: Course = {
  signal: new AbortController().signal,
  expect: () => undefined,
  advance: () => undefined,
  lack() {
    throw new Error(jsapi.layers.partOfResult)
  },
}

/** Exports that take less time show no progress. In milliseconds. */
const patience = 400

/**
 * Runs an export. The user sees its progress if it takes a while, and a message if it fails. Both the user and the
 * caller can cancel it.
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
  // With an async function, an error at the very start of `run` is handled like any other.
  const result = (async () => run(course))()
    .catch((error: Error) => {
      if (!stop.signal.aborted) tell(fileName, error)
      throw error
    })
    .finally(() => {
      clearTimeout(timer)
      progress.destroy()
    })
  // The user has been notified, so callers don't have to handle the error.
  result.catch(() => undefined)
  return Object.assign(result, { cancel })
}

function tell(fileName: string, error: Error): void {
  console.error(`${fileName} could not be exported.`, error)
  const text = kestoNls.exportTo.failed
  new Message({ text: substitute({ fileName, reason: error.message }, text) })
}

/** Splits a long list into batches, so that the page can respond between them. */
export async function* inParts<T>(list: T[], { signal, expect }: Course): AsyncGenerator<T[]> {
  const size = 2000
  expect(list.length)
  for (let at = 0; at < list.length; at += size) {
    if (at) await new Promise((resolve) => setTimeout(resolve))
    signal.throwIfAborted()
    yield list.slice(at, at + size)
  }
}
