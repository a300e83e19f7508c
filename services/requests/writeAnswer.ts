import ServiceFault from '../ServiceFault'
import Pause from '../turns/Pause'
import Queue from '../turns/Queue'

/** The maximum length of a response, even if it repeats parts of the request many times. */
const largestAnswer = 64 * 1024 * 1024
/** Values up to this length are written without a pause. */
const short = 100_000

/** Only a few long responses are written at the same time, because they need much memory. */
const turns = new Queue(2)

/** Writes a response as JSON, in pieces to let other requests in between. Throws if it gets too long. */
export default async function writeAnswer(answer: unknown): Promise<string> {
  return isShort(answer) ? JSON.stringify(answer) : turns.run(() => writeLong(answer))
}

async function writeLong(answer: unknown): Promise<string> {
  const written: string[] = []
  const pause = new Pause()
  let size = 0
  for (const piece of piecesOf(answer)) {
    written.push(piece)
    size += piece.length
    checkAnswer(size)
    if (pause.isDue) await pause.take()
  }
  return written.join('')
}

export function checkAnswer(size: number) {
  if (size > largestAnswer)
    throw new ServiceFault(413, 'The response is too large. Try again with less data.')
}

function* piecesOf(value: unknown): Generator<string> {
  if (isShort(value) || typeof value !== 'object' || !value || 'toJSON' in value) {
    yield JSON.stringify(value) ?? 'null'
  } else if (Array.isArray(value)) {
    for (const [index, part] of value.entries()) {
      yield index ? ',' : '['
      yield* piecesOf(part)
    }
    yield ']'
  } else {
    let mark = '{'
    for (const [name, member] of Object.entries(value)) {
      if (member === undefined) continue
      yield `${mark}${JSON.stringify(name)}:`
      yield* piecesOf(member)
      mark = ','
    }
    yield '}'
  }
}

function isShort(value: unknown, room = { left: short }): boolean {
  room.left -= typeof value === 'string' ? value.length : 8
  if (room.left < 0 || typeof value !== 'object' || !value) return room.left >= 0
  for (const name in value) {
    room.left -= name.length
    if (!isShort((value as Record<string, unknown>)[name], room)) return false
  }
  return true
}
