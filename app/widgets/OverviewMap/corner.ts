import type { Position } from 'kesto/AppConfig'

const corners = [
  ['top', 'left'],
  ['top', 'right'],
  ['bottom', 'left'],
  ['bottom', 'right'],
] as const

/** Returns the corner on the screen for a position. Right-to-left pages mirror positions. */
export default function cornerOf(position: Position | undefined): string | undefined {
  const found = corners.find(([edge, side]) => position && edge in position && side in position)
  if (!found) return undefined
  const [edge, side] = found
  const isLeft = (side === 'left') !== isRTL
  return `${edge}-${isLeft ? 'left' : 'right'}`
}
