import type { Point } from './Network'
import allTexts from './nls/maneuvers.json'
import type { Counts, Leg, Move } from './solveRoute'

type Language = keyof typeof allTexts
type Texts = (typeof allTexts)[Language]

/** The languages that directions are available in. */
export const languages = Object.keys(allTexts)

export interface Maneuver {
  text: string
  type: string
  line: Point[]
  counts: Counts
  /** The street names in the text. */
  streets: string[]
}

/** Writes directions street by street from one stop to the next, in a language of `texts`. */
export default function maneuvers(legs: Leg[], names: string[], language: string): Maneuver[] {
  const texts = allTexts[language as Language]
  return legs.flatMap(({ from, to, begin, end, side, moves }, index) => {
    const leave = index ? 'depart' : 'start'
    const arrive = `${index < legs.length - 1 ? 'arrive' : 'finish'}${sides[side ?? 'none']}` as const
    return [
      atStop('corvaneDMTDepart', fill(texts[leave], names[from]), begin),
      ...moves.map((move, place) => tell(move, place, texts)),
      atStop('corvaneDMTStop', fill(texts[arrive], names[to]), end),
    ]
  })
}

function atStop(type: string, text: string, place: Point): Maneuver {
  return { type, text, line: [place, place], counts: {}, streets: [] }
}

function tell({ street, turn, heading, line, counts }: Move, index: number, texts: Texts): Maneuver {
  // After a stop at a crossing, the first move can be a turn.
  const isTurn = index > 0 || turn === 'left' || turn === 'right'
  const text = texts[isTurn ? turn : directions[Math.round(heading / 45) % 8]]
  const type = `corvaneDMT${isTurn ? turns[turn] : 'Straight'}`
  return { type, text: fill(text, street), line, counts, streets: [street] }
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
