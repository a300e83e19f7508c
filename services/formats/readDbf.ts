import dateIn from '../../rules/time/dateIn'
import { decoderFor } from './encodings'

/** Reads the records of a shapefile's table. Those marked as deleted are undefined. */
export default function readDbf(data: Uint8Array, encoding: string): (Record<string, unknown> | undefined)[] {
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength)
  const [count, start, length] = [view.getUint32(4, true), view.getUint16(8, true), view.getUint16(10, true)]
  const decode = decoderFor(encoding)
  const textAt = (from: number, to: number) => decode(data.subarray(from, to)).replaceAll('\0', '').trim()
  const fields: { name: string; kind: string; from: number; to: number }[] = []
  const names = new Set<string>()
  // Skip the flag for deleted records.
  let from = 1
  for (let offset = 32; offset + 32 < start && data[offset] !== 13; offset += 32) {
    const end = data.indexOf(0, offset)
    const to = from + data[offset + 16]
    const nameEnd = Math.min(end < 0 ? offset + 11 : end, offset + 11)
    // Programs cut off long names, even in the middle of a character. Without these halves, names may be the same.
    const base = textAt(offset, nameEnd).replace(/\ufffd(_?\d*)$/, '$1')
    let name = base
    for (let number = 2; names.has(name); number++) name = `${base}_${number}`
    names.add(name)
    fields.push({ name, kind: String.fromCharCode(data[offset + 11]), from, to })
    from = to
  }
  return Array.from({ length: count }, (_, index) => {
    const offset = start + index * length
    if (data[offset] === 42) return undefined
    return Object.fromEntries(
      fields.map(({ name, kind, from, to }) => [name, readValue(textAt(offset + from, offset + to), kind)]),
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
