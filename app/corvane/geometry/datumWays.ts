import proj4 from 'proj4'

/** How to convert locations from an old datum to WGS 84 in one region. */
export interface DatumWay {
  west: number
  south: number
  east: number
  north: number
  /** Three or seven `towgs84` parameters, or the name of a grid shift file. */
  shift: string
}

/** Reads the table of all datums. Systems with the same datum share one list. */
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

/** Loads the grids that some of the conversions need. If a grid is missing, the next best conversion is used. */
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
  // A map doesn't wait longer than this for a grid.
  const signal = AbortSignal.timeout(60_000)
  const answer = await fetch(await grids[`./grids/${name}.gsb`]!(), { signal })
  if (!answer.ok) throw new Error(`The server returned status ${answer.status}.`)
  proj4.nadgrid(name, await answer.arrayBuffer())
}

function isGrid({ shift }: DatumWay): boolean {
  return /^[A-Z]/.test(shift)
}

/** The best conversion for a location, or undefined if the datum was never used there. */
export function wayAt(ways: DatumWay[], [longitude, y]: [number, number]): DatumWay | undefined {
  // On a map that repeats the world, longitudes continue beyond the date line.
  const x = longitude - 360 * Math.round(longitude / 360)
  return ways.find(({ west, south, east, north }) => {
    const isBetween = west <= east ? x >= west && x <= east : x >= west || x <= east
    return isBetween && y >= south && y <= north
  })
}

/** A system's definition with one conversion for all locations. Without it, longitudes and latitudes stay the same. */
export function goingBy(definition: string, way: DatumWay | undefined): string {
  const { a, b } = proj4.Proj(definition) as unknown as { a: number; b: number }
  const ellipsoid = a === b ? `+a=${a} +b=${b}` : `+a=${a} +rf=${a / (a - b)}`
  const rest = definition.replace(/\+(datum|ellps|towgs84|a|b|rf)=\S+ ?/g, '')
  if (!way) return `${rest} ${ellipsoid}`
  return `${rest} ${ellipsoid} +${isGrid(way) ? 'nadgrids' : 'towgs84'}=${way.shift}`
}
