import { substitute } from 'corvane/lang'
import jsapi from 'corvane/nls/jsapi'
import type { CancellablePromise } from 'corvane/request'
import { escapeHTML } from 'toolkit/template'
import Message from '../controls/Message'
import ExportProgress from './ExportProgress'

/** Passed to a running export, which reports its progress here, and stops when `signal` is aborted. */
export interface ProgressMonitor {
  signal: AbortSignal
  /** Sets the total number of records. */
  setTotal(total: number): void
  /** Adds to the number of finished records. */
  advance(count: number): void
  /** Reports that the service doesn't return the remaining records. */
  reportIncomplete(): void
}

/** For callers that only need the text. An incomplete result is an error, because nobody would be notified about it. */
export const silentMonitor: ProgressMonitor = {
  signal: new AbortController().signal,
  setTotal: () => undefined,
  advance: () => undefined,
  reportIncomplete() {
    throw new Error(jsapi.layers.partOfResult)
  },
}

/** Exports that take less time show no progress. In milliseconds. */
const delay = 400

/**
 * Runs an export. The user sees its progress if it takes a while, and a message if it fails. Both the user and the
 * caller can cancel it.
 */
export default function runExport(
  fileName: string,
  run: (monitor: ProgressMonitor) => Promise<void>,
): CancellablePromise<void> {
  const controller = new AbortController()
  const cancel = (reason?: Error) =>
    controller.abort(reason ?? new DOMException('The export was canceled.', 'AbortError'))
  const progress = new ExportProgress({ fileName, onCancel: () => cancel() })
  const timer = setTimeout(() => progress.show(), delay)

  const monitor: ProgressMonitor = {
    signal: controller.signal,
    setTotal: (total) => progress.setTotal(total),
    advance: (count) => progress.advance(count),
    reportIncomplete: () =>
      void new Message({ titleLabel: escapeHTML(fileName), text: jsapi.layers.partOfResult }),
  }
  // With an async function, an error at the very start of `run` is handled like any other.
  const result = (async () => run(monitor))()
    .catch((error: Error) => {
      if (!controller.signal.aborted) reportFailure(fileName, error)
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

function reportFailure(fileName: string, error: Error): void {
  console.error(`${fileName} could not be exported.`, error)
  const text = kestoNls.exportTo.failed
  new Message({ text: substitute({ fileName, reason: error.message }, text) })
}

/** Splits a long list into batches, so that the page can respond between them. */
export async function* inBatches<T>(list: T[], { signal, setTotal }: ProgressMonitor): AsyncGenerator<T[]> {
  const size = 2000
  setTotal(list.length)
  for (let start = 0; start < list.length; start += size) {
    if (start) await new Promise((resolve) => setTimeout(resolve))
    signal.throwIfAborted()
    yield list.slice(start, start + size)
  }
}
