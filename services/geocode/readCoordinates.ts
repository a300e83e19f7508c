import { boxAround, type Place, type Position } from './Place'

const number = String.raw`([-+]?\d{1,3}(?:\.\d+)?)\s*°?\s*`
const pair = new RegExp(`^\\s*${number}([NSEW]?)[\\s,;]+${number}([NSEW]?)\\s*$`, 'i')

const maxLength = 80

/** Reads two coordinates as a place. Longitude comes first, unless only the other order makes sense. */
export default function readCoordinates(text: string): Place | undefined {
  // The pattern takes forever on a long run of blanks.
  if (text.length > maxLength) return
  const [, first, firstSide, second, secondSide] = pair.exec(text) ?? []
  if (first === undefined) return
  const [a, b] = [applySign(first, firstSide), applySign(second, secondSide)]
  const isLatitudeFirst = /[NS]/i.test(firstSide) || /[EW]/i.test(secondSide) || Math.abs(b) > 90
  const at: Position = isLatitudeFirst ? [b, a] : [a, b]
  if (Math.abs(at[0]) > 180 || Math.abs(at[1]) > 90) return
  return { kind: 'coordinates', name: at.join(' '), area: {}, at, prominence: 0, box: boxAround(at, 1000) }
}

function applySign(text: string, side: string): number {
  return /[SW]/i.test(side) ? -Math.abs(Number(text)) : Number(text)
}
