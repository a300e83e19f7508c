import dateIn from '../../rules/time/dateIn'
import { decoderFor } from './encodings'

/** Reads the records of a shapefile's table. Those marked as deleted are undefined. */
export default function readDbf(data: Uint8Array, encoding: string): (Record<string, unknown> | undefined)[] {
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength)
  const [count, start, length] = [view.getUint32(4, true), view.getUint16(8, true), view.getUint16(10, true)]
  const decode = decoderFor(encoding)
  const textAt = (from: number, to: number) => decode(data.subarray(from, to)).replaceAll('\0', '').trim()
  const fields: { name: string; kind: string; from: number; to: number }[] = []
  // Skip the flag for deleted records.
  let from = 1
  for (let at = 32; at + 32 < start && data[at] !== 13; at += 32) {
    const end = data.indexOf(0, at)
    const to = from + data[at + 16]
    fields.push({
      name: textAt(at, Math.min(end < 0 ? at + 11 : end, at + 11)),
      kind: String.fromCharCode(data[at + 11]),
      from,
      to,
    })
    from = to
  }
  return Array.from({ length: count }, (_, index) => {
    const at = start + index * length
    if (data[at] === 42) return undefined
    return Object.fromEntries(
      fields.map(({ name, kind, from, to }) => [name, readValue(textAt(at + from, at + to), kind)]),
    )
  })
}

function readValue(text: string, kind: string) {
  if (kind === 'L') return /^[ty]/i.test(text) ? true : /^[fn]/i.test(text) ? false : null
  if (kind === 'D') {
    const day = dateIn(text)
    return day ? new Date(day) : null
  }
  if (!'NFO'.includes(kind)) return text
  const number = text ? Number(text.replace(',', '.')) : Number.NaN
  // Whole numbers that are too long to be exact, such as parcel IDs, stay text.
  const isRounded = Number.isInteger(number) && !Number.isSafeInteger(number) && /^-?\d+$/.test(text)
  return isRounded ? text : Number.isNaN(number) ? null : number
}
