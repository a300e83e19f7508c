import { createCanvas } from '@napi-rs/canvas'
import CollisionIndex, { type Box, cellRows, cellsOf } from '../../../rules/labels/CollisionIndex'
import addTo from '../../addTo'
import { readCities, sampleCityId } from '../../database/atlas'
import { type Font, fontText } from '../drawing/fonts'
import { lastLevel } from '../tileInfo'
import findInnerPoint from './findInnerPoint'
import { type Area, type BoxedLine, countries, states, toWorld } from './geodata'
import seas from './seas'
import type { Style } from './styles'

export interface Label {
  lines: string[]
  font: Font
  color: keyof Style
  spacing: number
  /** The center of the text, in pixels of the level's whole world. */
  x: number
  y: number
  dot?: { x: number; y: number; radius: number; isRing: boolean }
}

/** Labels, by the tiles that they touch. */
type Labels = Map<number, Label[]>

interface Candidate extends Omit<Label, 'x' | 'y' | 'dot'> {
  position: [number, number]
  dot?: { radius: number; isRing: boolean }
}

const labelsByLevel = new Map<number, Labels>()
const ruler = createCanvas(1, 1).getContext('2d')
const widths: Record<string, Map<string, number>> = {}

/** From this level, only towns around a tile are considered, because those of the whole world are too many. */
const firstLocalLevel = 9

/**
 * The labels that touch a tile. All labels of a level are placed together, most important first, so that a label across
 * the edge of a tile continues in the next one.
 */
export default function labelsOf(level: number, row: number, column: number): Label[] {
  const size = 256 * 2 ** level
  const tile = column * cellRows + row
  if (level >= firstLocalLevel)
    return placeLabels(candidatesOf(level, townsAround(level, row, column)), size).get(tile) ?? []
  let labels = labelsByLevel.get(level)
  if (!labels) {
    labels = placeLabels(candidatesOf(level, towns()), size)
    labelsByLevel.set(level, labels)
  }
  return labels.get(tile) ?? []
}

function candidatesOf(level: number, towns: Town[]): Candidate[] {
  return [
    ...seaLabels(level),
    ...countryLabels(level),
    ...cityLabels(level, towns, true),
    ...stateLabels(level),
    ...cityLabels(level, towns, false),
  ]
}

function seaLabels(level: number): Candidate[] {
  return seas
    .filter(([, , , from, to]) => level >= from && level <= to)
    .map(([name, longitude, latitude, from]) => ({
      lines: name.split('\n'),
      font: { size: Math.min(20, (from < 4 ? 10 : 7) + level * 1.3), italic: true },
      color: 'sea',
      spacing: from < 4 ? 1.6 : 0.6,
      position: toWorld(longitude, latitude),
    }))
}

export interface LabelArea {
  name: string
  position: [number, number]
  /** The side of a square with the same area as the land, as a fraction of the world. */
  size: number
}
let countryAreas: LabelArea[] | undefined
let stateAreas: LabelArea[] | undefined

function countryLabels(level: number): Candidate[] {
  if (level < 2 || level > 7) return []
  countryAreas ??= labelAreasOf(countries())
  return countryAreas.flatMap(({ name, position, size }) => {
    const availableWidth = size * 256 * 2 ** level
    const fontSize = Math.min(19, 8 + availableWidth / 55)
    const lines = breakName(name.toUpperCase(), Math.max(12, (availableWidth * 1.1) / fontSize))
    const width = Math.max(...lines.map((line) => line.length)) * fontSize * 0.66
    if (width > availableWidth * 1.5 + 8 || availableWidth < 26) return []
    return {
      lines,
      font: { size: fontSize, bold: true },
      color: 'country',
      spacing: fontSize / 10,
      position,
    } satisfies Candidate
  })
}

function stateLabels(level: number): Candidate[] {
  if (level < 5 || level > 9) return []
  stateAreas ??= labelAreasOf(states())
  return stateAreas.flatMap(({ name, position, size }) => {
    const availableWidth = size * 256 * 2 ** level
    const fontSize = Math.min(15, 8.5 + availableWidth / 120)
    if (name.length * fontSize * 0.7 > availableWidth * 1.3) return []
    return {
      lines: [name.toUpperCase()],
      font: { size: fontSize },
      color: 'stateName',
      spacing: fontSize / 7,
      position,
    } satisfies Candidate
  })
}

export interface Town {
  name: string
  population: number
  position: [number, number]
  isCapital: boolean
  /** The last level that shows the name. On closer ones, the town's streets are visible. */
  maxLevel: number
}

/** The smallest population of the towns that each level names. */
export const minPopulations = [Infinity, Infinity, Infinity, 4e6, 1.2e6, 5e5, 1.5e5, 6e4, 2e4, 8e3, 3e3, 0]
/** Returns all towns, most important first. */
export function readTowns(): Town[] {
  return readCities()
    .filter(({ featureCode }) => featureCode !== 'PPLX' && featureCode !== 'PPLQ')
    .map(({ cityId, name, population, loc, featureCode }) => ({
      name,
      population,
      position: toWorld(...loc.coordinates),
      isCapital: featureCode === 'PPLC',
      maxLevel: cityId === sampleCityId ? 12 : lastLevel,
    }))
    .sort(byImportance)
}

let allTowns: Town[] | undefined

/** Loaded on first use, so that only the thread that draws has to do it. */
export function towns(): Town[] {
  return (allTowns ??= readTowns())
}

const townLevel = 7
/** The towns by tiles of `townLevel`, in order of importance. */
const townsByTile = new Map<number, Town[]>()

/** The towns up to two tiles away. Labels that are farther away don't affect those of the tile. */
function townsAround(level: number, row: number, column: number): Town[] {
  if (!townsByTile.size) {
    for (const town of towns())
      addTo(townsByTile, cellsOf([...town.position, ...town.position], 1 / 2 ** townLevel)[0], town)
  }
  const [left, top, right, bottom] = [column - 2, row - 2, column + 3, row + 3].map(
    (side) => side / 2 ** level,
  )
  return cellsOf([left, top, right, bottom], 1 / 2 ** townLevel)
    .flatMap((cell) => townsByTile.get(cell) ?? [])
    .filter(({ position: [x, y] }) => x >= left && x <= right && y >= top && y <= bottom)
    .sort(byImportance)
}

function byImportance(a: Town, b: Town): number {
  return Number(b.isCapital) - Number(a.isCapital) || b.population - a.population
}

/**
 * Labels of the capitals or of the other towns. Capitals come before the names of states, and other towns after them.
 */
function cityLabels(level: number, towns: Town[], areCapitals: boolean): Candidate[] {
  const minPopulation = minPopulations[Math.min(level, minPopulations.length - 1)]
  return towns
    .filter(
      ({ isCapital, population, maxLevel }) =>
        isCapital === areCapitals &&
        population >= (isCapital ? minPopulation / 8 : minPopulation) &&
        level <= maxLevel,
    )
    .map(({ name, population, position, isCapital }) => {
      const size = Math.min(
        17,
        9.5 + Math.max(0, Math.log10(population + 1) - 4.6) * 1.5 + Math.max(0, level - 5) * 0.45,
      )
      return {
        lines: [name],
        font: { size, bold: isCapital },
        color: isCapital ? 'capital' : 'city',
        spacing: 0,
        position,
        dot: { radius: isCapital ? 2.6 : population > 1e6 ? 2.3 : 1.8, isRing: isCapital },
      }
    })
}

export function labelAreasOf(areas: Area[]): LabelArea[] {
  return areas.map(({ name, rings }) => {
    const sorted = rings.map((ring) => ({ ring, area: areaOf(ring) })).sort((a, b) => b.area - a.area)
    return { name, position: findInnerPoint(sorted[0].ring), size: Math.sqrt(sorted[0].area) }
  })
}

function areaOf({ line }: BoxedLine): number {
  let sum = 0
  for (let i = 0, j = line.length - 2; i < line.length; j = i, i += 2) {
    sum += line[j] * line[i + 1] - line[i] * line[j + 1]
  }
  return Math.abs(sum / 2)
}

/** Breaks a long name at a space, into two lines of about the same length. */
function breakName(name: string, maxLength: number): string[] {
  if (name.length <= maxLength || !name.includes(' ')) return [name]
  const middle = name.length / 2
  const spaces = [...name.matchAll(/ /g)].map(({ index }) => index)
  const space = spaces.reduce((best, index) =>
    Math.abs(index - middle) < Math.abs(best - middle) ? index : best,
  )
  return [name.slice(0, space), name.slice(space + 1)]
}

function placeLabels(candidates: Candidate[], size: number): Labels {
  const occupied = new CollisionIndex()
  const labels: Labels = new Map()
  for (const { position, dot, ...candidate } of candidates) {
    const { font, lines, spacing } = candidate
    const [x, y] = [position[0] * size, position[1] * size]
    const width = Math.max(...lines.map((line) => widthOf(line, font) + line.length * spacing))
    const height = lines.length * font.size * 1.15
    const horizontalOffset = dot && dot.radius + 3 + width / 2
    const verticalOffset = dot && dot.radius + height / 2
    const offsets = dot
      ? [
          [horizontalOffset!, 0],
          [-horizontalOffset!, 0],
          [0, -verticalOffset!],
          [0, verticalOffset!],
        ]
      : [[0, 0]]
    for (const [dx, dy] of offsets) {
      const box: Box = [
        x + dx - width / 2 - 3,
        y + dy - height / 2 - 1,
        x + dx + width / 2 + 3,
        y + dy + height / 2 + 1,
      ]
      const extent: Box = dot
        ? [Math.min(box[0], x - 4), Math.min(box[1], y - 4), Math.max(box[2], x + 4), Math.max(box[3], y + 4)]
        : box
      if (occupied.has(extent)) continue
      occupied.add(extent)
      const label: Label = { ...candidate, x: x + dx, y: y + dy, dot: dot && { ...dot, x, y } }
      const tiles = size / 256
      for (const tile of cellsOf(extent, 256)) {
        const column = Math.floor(tile / cellRows)
        // The world repeats beyond the date line.
        const worldOffset = Math.floor(column / tiles) * tiles
        const key = tile - worldOffset * cellRows
        const shifted = worldOffset ? shift(label, -worldOffset * 256) : label
        addTo(labels, key, shifted)
      }
      break
    }
  }
  return labels
}

function shift(label: Label, distance: number): Label {
  return { ...label, x: label.x + distance, dot: label.dot && { ...label.dot, x: label.dot.x + distance } }
}

/** Adds up the widths of single letters, because a level may have a hundred thousand names. */
function widthOf(text: string, font: Font): number {
  const style = `${!!font.bold}${!!font.italic}`
  widths[style] ??= new Map()
  const letterWidths = widths[style]
  let width = 0
  for (const letter of text) {
    let letterWidth = letterWidths.get(letter)
    if (letterWidth === undefined) {
      ruler.font = fontText({ ...font, size: 100 })
      letterWidth = ruler.measureText(letter).width / 100
      letterWidths.set(letter, letterWidth)
    }
    width += letterWidth
  }
  return width * font.size
}
