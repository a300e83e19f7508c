import { countries as countriesByCode, getCountryCode } from 'countries-list'
import addTo from '../addTo'
import sampleTown from '../geocode/sampleTown'
import { countries, states, toWorld } from '../maps/basemap/geodata'
import { labelAreasOf, minPopulations, readTowns } from '../maps/basemap/labels'
import seas from '../maps/basemap/seas'
import { iconOf } from './sprite'

export interface NameTags {
  kind: 'sea' | 'country' | 'state' | 'capital' | 'city' | 'sight'
  name: string
  /** The name in the local script, if that isn't Latin. */
  local?: string
  /** The relative text size, from 0 to 5. */
  size?: number
  icon?: string
}

interface Name {
  /** Coordinates from 0 to 1 across the whole world. */
  position: [number, number]
  minLevel: number
  maxLevel: number
  tags: NameTags
}

const lastLevel = 24
/** From this level on, names are looked up by cell, because there are too many to search them all. */
const cellLevel = 7
/** The space that a town's name takes, in pixels. */
const [nameWidth, nameHeight] = [110, 44]

let lowLevelNames: Name[] | undefined
const cells = new Map<string, Name[]>()

/** The names on a tile, most important first. */
export function namesIn(level: number, row: number, column: number): Name[] {
  lowLevelNames ??= indexNames()
  const tilesPerSide = 2 ** level
  const tilesPerCell = 2 ** (level - cellLevel)
  const candidates =
    level < cellLevel
      ? lowLevelNames
      : (cells.get(`${Math.floor(row / tilesPerCell)} ${Math.floor(column / tilesPerCell)}`) ?? [])
  return candidates.filter(
    ({ position: [x, y], minLevel, maxLevel }) =>
      level >= minLevel &&
      level <= maxLevel &&
      Math.floor(x * tilesPerSide) === column &&
      Math.floor(y * tilesPerSide) === row,
  )
}

/** Stores all names by cell, and returns those that appear below `cellLevel`. */
function indexNames(): Name[] {
  const names: Name[] = [...seaNames(), ...countryNames(), ...stateNames(), ...townNames(), ...sights()]
  for (const name of names) {
    // A name on land that crosses the date line can be beyond the edge of the world.
    name.position[0] -= Math.floor(name.position[0])
    const [column, row] = name.position.map((part) => Math.floor(part * 2 ** cellLevel))
    addTo(cells, `${row} ${column}`, name)
  }
  return names.filter(({ minLevel }) => minLevel < cellLevel)
}

function seaNames(): Name[] {
  return seas.map(([name, longitude, latitude, from, to]) => ({
    position: toWorld(longitude, latitude),
    minLevel: Math.max(0, from - 1),
    maxLevel: to - 1,
    tags: { kind: 'sea', name: name.replace('\n', ' '), size: from < 4 ? 1 : 0 },
  }))
}

/** Scripts that every computer has fonts for. */
const supportedScripts = /^[\p{Script=Arabic}\p{Script=Cyrillic}\p{Script=Greek}\p{Script=Hebrew}]/u

function countryNames(): Name[] {
  return labelAreasOf(countries()).flatMap(({ name, position, size }) => {
    const code = getCountryCode(name)
    // Remove invisible marks for the text direction.
    const native = code ? countriesByCode[code].native.replace(/\p{Cf}/gu, '') : ''
    const minLevel = Math.max(1, levelOf(size, Math.min(name.length, 12) * 7))
    const local = supportedScripts.test(native) ? { local: native } : {}
    return {
      position,
      minLevel,
      maxLevel: 7,
      tags: { kind: 'country', name, ...local, size: textSizeFor(size) },
    }
  })
}

function stateNames(): Name[] {
  return labelAreasOf(states()).map(({ name, position, size }) => ({
    position,
    minLevel: Math.max(4, levelOf(size, name.length * 9)),
    maxLevel: 8,
    tags: { kind: 'state', name },
  }))
}

/** The first level at which land is at least `width` pixels wide. */
function levelOf(size: number, width: number): number {
  return Math.ceil(Math.log2(width / (size * 512)))
}

/** The text size of a country's name: Russia's is larger than Malta's. */
function textSizeFor(size: number): number {
  return Math.max(0, Math.min(5, Math.round(Math.log2(size * 512))))
}

/** Each town appears from the first level that has room for its name next to those of more important towns. */
function townNames(): Name[] {
  const usedCells = new Set<number>()
  return readTowns().map(({ name, population, position: [x, y], isCapital }) => {
    let minLevel = lastLevel
    for (let level = 11; level >= 1; level--) {
      const minPopulation = minPopulations[Math.min(level + 1, minPopulations.length - 1)]
      if (population < (isCapital ? minPopulation / 8 : minPopulation)) break
      const size = 512 * 2 ** level
      const cell = Math.floor((x * size) / nameWidth) * 2 ** 20 + Math.floor((y * size) / nameHeight)
      const key = cell * 16 + level
      if (usedCells.has(key)) break
      usedCells.add(key)
      minLevel = level
    }
    const rank = Math.round(Math.log10(population + 1) - 3)
    return {
      position: [x, y],
      minLevel: Math.min(minLevel, 12),
      maxLevel: 12,
      tags: { kind: isCapital ? 'capital' : 'city', name, size: Math.max(0, Math.min(4, rank)) },
    }
  })
}

function sights(): Name[] {
  return sampleTown()
    .filter(({ kind }) => kind === 'sight')
    .map(({ name, at, type }) => ({
      position: toWorld(...at),
      minLevel: 14,
      maxLevel: lastLevel,
      tags: { kind: 'sight', name, icon: iconOf(type) },
    }))
}
