import ServiceFault from '../ServiceFault'
import Pause from '../turns/Pause'

const [and, equals, plus, percent, blank] = Buffer.from('&=+% ')
/** Bytes that can be decoded without a pause. */
const few = 100_000

/** Reads the names and values of a form. `check` receives the minimum length of each value before it's decoded. */
export default async function readPairs(
  form: Buffer,
  most: number,
  check: (name: string, letters: number) => void,
): Promise<[name: string, value: string][]> {
  const pairs: [string, string][] = []
  for (let start = 0; start < form.length; ) {
    const end = placeOf(and, form, start)
    const middle = Math.min(end, placeOf(equals, form, start))
    if (pairs.length === most) throw new ServiceFault(400, 'The form has too many fields.')
    const name = await decode(form.subarray(start, middle))
    // A character takes up to nine bytes, as in "%E2%82%AC".
    check(name, (end - middle) / 9)
    if (end > start) pairs.push([name, await decode(form.subarray(middle + 1, end))])
    start = end + 1
  }
  return pairs
}

function placeOf(sign: number, form: Buffer, start: number): number {
  const place = form.indexOf(sign, start)
  return place < 0 ? form.length : place
}

/** Decodes "%2C" and "+" in place, because the text can only get shorter. */
async function decode(text: Buffer): Promise<string> {
  const pause = new Pause()
  let end = 0
  for (let at = 0; at < text.length; at++) {
    const byte = text[at]
    const code = byte === percent ? 16 * digit(text[at + 1]) + digit(text[at + 2]) : Number.NaN
    if (code >= 0) at += 2
    text[end++] = code >= 0 ? code : byte === plus ? blank : byte
    if (end % few === 0 && pause.isDue) await pause.take()
  }
  return text.toString('utf8', 0, end)
}

function digit(byte: number): number {
  if (byte >= 48 && byte < 58) return byte - 48
  const letter = (byte | 32) - 87
  return letter > 9 && letter < 16 ? letter : Number.NaN
}
