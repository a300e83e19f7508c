import proj4 from 'proj4'

/** How places on an old datum come to WGS 84 in one region. */
export interface DatumWay {
  west: number
  south: number
  east: number
  north: number
  /** Three or seven numbers as definitions write them, or the name of a grid of shifts. */
  shift: string
}

/** Reads the table of all datums; systems on the same one share their list. */
export function readDatumWays(text: string): Map<number, DatumWay[]> {
  const table = new Map<number, DatumWay[]>()
  for (const line of text.trim().split(/\r?\n/)) {
    const [ids = '', ...parts] = line.split(' ')
    const ways = parts.map((part) => {
      const [west, south, east, north, ...shift] = part.split(',')
      return {
        west: Number(west),
        south: Number(south),
        east: Number(east),
        north: Number(north),
        shift: shift.join(),
      }
    })
    for (const range of ids.split(',')) {
      const [first, last = first] = range.split('-').map(Number)
      for (let id = first!; id <= last!; id++) table.set(id, ways)
    }
  }
  return table
}

const grids = import.meta.glob<string>('./grids/*.gsb', { query: '?url', import: 'default' })

const loading = new Map<string, Promise<void>>()

/** Reads the grids that some ways need. Without one the next best way is taken. */
export async function loadGrids(ways: DatumWay[]): Promise<void> {
  for (const way of ways.filter(isGrid)) {
    const { shift } = way
    if (!loading.has(shift)) loading.set(shift, loadGrid(shift))
    await loading.get(shift)!.catch((error) => {
      console.warn(`Locations may be off by a few meters without the grid ${shift}.`, error)
      if (ways.includes(way)) ways.splice(ways.indexOf(way), 1)
    })
  }
}

async function loadGrid(name: string): Promise<void> {
  // No map waits longer for it.
  const signal = AbortSignal.timeout(60_000)
  const answer = await fetch(await grids[`./grids/${name}.gsb`]!(), { signal })
  if (!answer.ok) throw new Error(`The server returned status ${answer.status}.`)
  proj4.nadgrid(name, await answer.arrayBuffer())
}

function isGrid({ shift }: DatumWay): boolean {
  return /^[A-Z]/.test(shift)
}

/** The best way at a place; none where the datum was never used. */
export function wayAt(ways: DatumWay[], [longitude, y]: [number, number]): DatumWay | undefined {
  // A map that goes round counts on over the date line.
  const x = longitude - 360 * Math.round(longitude / 360)
  return ways.find(({ west, south, east, north }) => {
    const isBetween = west <= east ? x >= west && x <= east : x >= west || x <= east
    return isBetween && y >= south && y <= north
  })
}

/** A definition that goes one way everywhere; without any it keeps longitudes and latitudes as they are. */
export function goingBy(definition: string, way: DatumWay | undefined): string {
  const { a, b } = proj4.Proj(definition) as unknown as { a: number; b: number }
  const ellipsoid = a === b ? `+a=${a} +b=${b}` : `+a=${a} +rf=${a / (a - b)}`
  const rest = definition.replace(/\+(datum|ellps|towgs84|a|b|rf)=\S+ ?/g, '')
  if (!way) return `${rest} ${ellipsoid}`
  return `${rest} ${ellipsoid} +${isGrid(way) ? 'nadgrids' : 'towgs84'}=${way.shift}`
}
