import type { Point } from './Network'
import allTexts from './nls/maneuvers.json'
import type { CostValues, Leg, Move } from './solveRoute'

type Language = keyof typeof allTexts
type Texts = (typeof allTexts)[Language]

/** The languages that directions are available in. */
export const languages = Object.keys(allTexts)

export interface Maneuver {
  text: string
  type: string
  line: Point[]
  costs: CostValues
  /** The street names in the text. */
  streets: string[]
}

/** Writes directions street by street from one stop to the next, in one of the available `languages`. */
export default function writeManeuvers(legs: Leg[], names: string[], language: string): Maneuver[] {
  const texts = allTexts[language as Language]
  return legs.flatMap(({ from, to, begin, end, side, moves }, index) => {
    const departureKey = index ? 'depart' : 'start'
    const arrivalKey = `${index < legs.length - 1 ? 'arrive' : 'finish'}${sides[side ?? 'none']}` as const
    return [
      createStopManeuver('corvaneDMTDepart', fill(texts[departureKey], names[from]), begin),
      ...moves.map((move, moveIndex) => describeMove(move, moveIndex, texts)),
      createStopManeuver('corvaneDMTStop', fill(texts[arrivalKey], names[to]), end),
    ]
  })
}

function createStopManeuver(type: string, text: string, point: Point): Maneuver {
  return { type, text, line: [point, point], costs: {}, streets: [] }
}

function describeMove({ street, turn, heading, line, costs }: Move, index: number, texts: Texts): Maneuver {
  // After a stop at a crossing, the first move can be a turn.
  const isTurn = index > 0 || turn === 'left' || turn === 'right'
  const text = texts[isTurn ? turn : directions[Math.round(heading / 45) % 8]]
  const type = `corvaneDMT${isTurn ? turns[turn] : 'Straight'}`
  return { type, text: fill(text, street), line, costs, streets: [street] }
}

function fill(text: string, name: string): string {
  return text.replace('${name}', () => name)
}

const turns: Record<Move['turn'], string> = {
  straight: 'Straight',
  left: 'TurnLeft',
  right: 'TurnRight',
  back: 'UTurn',
}

const sides = { left: 'Left', right: 'Right', none: '' } as const

const directions = [
  'north',
  'northeast',
  'east',
  'southeast',
  'south',
  'southwest',
  'west',
  'northwest',
] as const
