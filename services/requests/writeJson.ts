import ServiceFault from '../ServiceFault'
import Pause from '../turns/Pause'
import Queue from '../turns/Queue'

/** The maximum length of a response, even if it repeats parts of the request many times. */
const maxResponseSize = 64 * 1024 * 1024
/** Values up to this length are written without a pause. */
const shortLength = 100_000

/** Only a few long responses are written at the same time, because they need much memory. */
const queue = new Queue(2)

/** Writes a response as JSON, in pieces to let other requests in between. Throws if it gets too long. */
export default async function writeJson(response: unknown): Promise<string> {
  return isShort(response) ? JSON.stringify(response) : queue.run(() => writeLong(response))
}

async function writeLong(response: unknown): Promise<string> {
  const chunks: string[] = []
  const pause = new Pause()
  let size = 0
  for (const chunk of chunksOf(response)) {
    chunks.push(chunk)
    size += chunk.length
    checkResponseSize(size)
    if (pause.isDue) await pause.take()
  }
  return chunks.join('')
}

export function checkResponseSize(size: number) {
  if (size > maxResponseSize)
    throw new ServiceFault(413, 'The response is too large. Try again with less data.')
}

function* chunksOf(value: unknown): Generator<string> {
  if (isShort(value) || typeof value !== 'object' || !value || 'toJSON' in value) {
    yield JSON.stringify(value) ?? 'null'
  } else if (Array.isArray(value)) {
    for (const [index, part] of value.entries()) {
      yield index ? ',' : '['
      yield* chunksOf(part)
    }
    yield ']'
  } else {
    let separator = '{'
    for (const [name, member] of Object.entries(value)) {
      if (member === undefined) continue
      yield `${separator}${JSON.stringify(name)}:`
      yield* chunksOf(member)
      separator = ','
    }
    yield '}'
  }
}

function isShort(value: unknown, budget = { left: shortLength }): boolean {
  budget.left -= typeof value === 'string' ? value.length : 8
  if (budget.left < 0 || typeof value !== 'object' || !value) return budget.left >= 0
  for (const name in value) {
    budget.left -= name.length
    if (!isShort((value as Record<string, unknown>)[name], budget)) return false
  }
  return true
}
