import ServiceFault from '../ServiceFault'
import Pause from '../turns/Pause'

const [ampersand, equals, plus, percent, space] = Buffer.from('&=+% ')
/** Bytes that can be decoded without a pause. */
const pauseInterval = 100_000

/** Reads the names and values of a form. `check` receives the minimum length of each value before it's decoded. */
export default async function readPairs(
  form: Buffer,
  maxFields: number,
  check: (name: string, minLength: number) => void,
): Promise<[name: string, value: string][]> {
  const pairs: [string, string][] = []
  for (let start = 0; start < form.length; ) {
    const end = findByte(ampersand, form, start)
    const separator = Math.min(end, findByte(equals, form, start))
    if (pairs.length === maxFields) throw new ServiceFault(400, 'The form has too many fields.')
    const name = await decode(form.subarray(start, separator))
    // A character takes up to nine bytes, as in "%E2%82%AC".
    check(name, (end - separator) / 9)
    if (end > start) pairs.push([name, await decode(form.subarray(separator + 1, end))])
    start = end + 1
  }
  return pairs
}

function findByte(byte: number, form: Buffer, start: number): number {
  const index = form.indexOf(byte, start)
  return index < 0 ? form.length : index
}

/** Decodes "%2C" and "+" in place, because the text can only get shorter. */
async function decode(text: Buffer): Promise<string> {
  const pause = new Pause()
  let end = 0
  for (let index = 0; index < text.length; index++) {
    const byte = text[index]
    const code = byte === percent ? 16 * digit(text[index + 1]) + digit(text[index + 2]) : Number.NaN
    if (code >= 0) index += 2
    text[end++] = code >= 0 ? code : byte === plus ? space : byte
    if (end % pauseInterval === 0 && pause.isDue) await pause.take()
  }
  return text.toString('utf8', 0, end)
}

function digit(byte: number): number {
  if (byte >= 48 && byte < 58) return byte - 48
  const letter = (byte | 32) - 87
  return letter > 9 && letter < 16 ? letter : Number.NaN
}
