import type { Position } from 'kesto/AppConfig'

const sides = [
  ['top', 'left'],
  ['top', 'right'],
  ['bottom', 'left'],
  ['bottom', 'right'],
] as const

/** The corner of the map in which a position puts things on the screen; right-to-left pages mirror positions. */
export default function cornerOf(position: Position | undefined): string | undefined {
  const found = sides.find(([edge, side]) => position && edge in position && side in position)
  if (!found) return undefined
  const [edge, side] = found
  const isLeft = (side === 'left') !== isRTL
  return `${edge}-${isLeft ? 'left' : 'right'}`
}
