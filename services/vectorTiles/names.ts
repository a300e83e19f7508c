import { getCountryCode, countries as known } from 'countries-list'
import addTo from '../addTo'
import sampleTown from '../geocode/sampleTown'
import { countries, states, toWorld } from '../maps/basemap/geodata'
import { readTowns, roomsOf, smallest } from '../maps/basemap/labels'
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
  place: [number, number]
  from: number
  to: number
  tags: NameTags
}

const lastLevel = 24
/** From this level on, names are looked up by cell, because there are too many to search them all. */
const cellLevel = 7
/** The space that a town's name takes, in pixels. */
const [roomAcross, roomDown] = [110, 44]

let coarse: Name[] | undefined
const cells = new Map<string, Name[]>()

/** The names on a tile, most important first. */
export function namesIn(level: number, row: number, column: number): Name[] {
  coarse ??= sorted()
  const count = 2 ** level
  const turn = 2 ** (level - cellLevel)
  const near =
    level < cellLevel ? coarse : (cells.get(`${Math.floor(row / turn)} ${Math.floor(column / turn)}`) ?? [])
  return near.filter(
    ({ place: [x, y], from, to }) =>
      level >= from && level <= to && Math.floor(x * count) === column && Math.floor(y * count) === row,
  )
}

/** Stores all names by cell, and returns those that appear below `cellLevel`. */
function sorted(): Name[] {
  const names: Name[] = [...seaNames(), ...countryNames(), ...stateNames(), ...townNames(), ...sights()]
  for (const name of names) {
    // A name on land that crosses the date line can be beyond the edge of the world.
    name.place[0] -= Math.floor(name.place[0])
    const [column, row] = name.place.map((part) => Math.floor(part * 2 ** cellLevel))
    addTo(cells, `${row} ${column}`, name)
  }
  return names.filter(({ from }) => from < cellLevel)
}

function seaNames(): Name[] {
  return seas.map(([name, longitude, latitude, from, to]) => ({
    place: toWorld(longitude, latitude),
    from: Math.max(0, from - 1),
    to: to - 1,
    tags: { kind: 'sea', name: name.replace('\n', ' '), size: from < 4 ? 1 : 0 },
  }))
}

/** Scripts that every computer has fonts for. */
const otherScripts = /^[\p{Script=Arabic}\p{Script=Cyrillic}\p{Script=Greek}\p{Script=Hebrew}]/u

function countryNames(): Name[] {
  return roomsOf(countries()).flatMap(({ name, place, size }) => {
    const code = getCountryCode(name)
    // Remove invisible marks for the text direction.
    const native = code ? known[code].native.replace(/\p{Cf}/gu, '') : ''
    const from = Math.max(1, levelOf(size, Math.min(name.length, 12) * 7))
    const local = otherScripts.test(native) ? { local: native } : {}
    return { place, from, to: 7, tags: { kind: 'country', name, ...local, size: sizeAt(size) } }
  })
}

function stateNames(): Name[] {
  return roomsOf(states()).map(({ name, place, size }) => ({
    place,
    from: Math.max(4, levelOf(size, name.length * 9)),
    to: 8,
    tags: { kind: 'state', name },
  }))
}

/** The first level at which land is at least `width` pixels wide. */
function levelOf(size: number, width: number): number {
  return Math.ceil(Math.log2(width / (size * 512)))
}

/** The text size of a country's name: Russia's is larger than Malta's. */
function sizeAt(size: number): number {
  return Math.max(0, Math.min(5, Math.round(Math.log2(size * 512))))
}

/** Each town appears from the first level that has room for its name next to those of more important towns. */
function townNames(): Name[] {
  const taken = new Set<number>()
  return readTowns().map(({ name, population, place: [x, y], capital }) => {
    let from = lastLevel
    for (let level = 11; level >= 1; level--) {
      const least = smallest[Math.min(level + 1, smallest.length - 1)]
      if (population < (capital ? least / 8 : least)) break
      const size = 512 * 2 ** level
      const cell = Math.floor((x * size) / roomAcross) * 2 ** 20 + Math.floor((y * size) / roomDown)
      const key = cell * 16 + level
      if (taken.has(key)) break
      taken.add(key)
      from = level
    }
    const rank = Math.round(Math.log10(population + 1) - 3)
    return {
      place: [x, y],
      from: Math.min(from, 12),
      to: 12,
      tags: { kind: capital ? 'capital' : 'city', name, size: Math.max(0, Math.min(4, rank)) },
    }
  })
}

function sights(): Name[] {
  return sampleTown()
    .filter(({ kind }) => kind === 'sight')
    .map(({ name, at, type }) => ({
      place: toWorld(...at),
      from: 14,
      to: lastLevel,
      tags: { kind: 'sight', name, icon: iconOf(type) },
    }))
}
