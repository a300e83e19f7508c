import type { Point } from './Network'
import type { Counts, Leg, Move } from './solveRoute'

export interface Maneuver {
  text: string
  type: string
  line: Point[]
  counts: Counts
  /** What the text has in it of the map. */
  streets: string[]
}

/** Tells the way street by street, from one stop to the next. */
export default function maneuvers(legs: Leg[], names: string[]): Maneuver[] {
  return legs.flatMap(({ from, to, begin, end, side, moves }, index) => {
    const [leave, arrive] = [index ? 'Depart' : 'Start at', index < legs.length - 1 ? 'Arrive' : 'Finish']
    const where = side ? `, on the ${side}` : ''
    return [
      atStop('corvaneDMTDepart', `${leave} ${names[from]}`, begin),
      ...moves.map(tell),
      atStop('corvaneDMTStop', `${arrive} at ${names[to]}${where}`, end),
    ]
  })
}

function atStop(type: string, text: string, place: Point): Maneuver {
  return { type, text, line: [place, place], counts: {}, streets: [] }
}

function tell({ street, turn, heading, line, counts }: Move, index: number): Maneuver {
  // Who stops at a crossing may have to turn there.
  const isTurn = index > 0 || turn === 'left' || turn === 'right'
  const [type, does] = isTurn ? turns[turn] : ['Straight', `Go ${directionOf(heading)} on`]
  return { type: `corvaneDMT${type}`, text: `${does} ${street}`, line, counts, streets: [street] }
}

const turns: Record<Move['turn'], [type: string, does: string]> = {
  straight: ['Straight', 'Continue on'],
  left: ['TurnLeft', 'Turn left on'],
  right: ['TurnRight', 'Turn right on'],
  back: ['UTurn', 'Make a U-turn on'],
}

const directions = 'north northeast east southeast south southwest west northwest'.split(' ')

function directionOf(heading: number): string {
  return directions[Math.round(heading / 45) % 8]
}
