import proj4 from 'proj4'

/** A datum transformation to WGS 84 for one region. */
export interface DatumTransformation {
  west: number
  south: number
  east: number
  north: number
  /** Three or seven `towgs84` parameters, or the name of a grid shift file. */
  shift: string
}

/** Reads the table of all datums. Systems with the same datum share one list. */
export function parseDatumTransformations(text: string): Map<number, DatumTransformation[]> {
  const table = new Map<number, DatumTransformation[]>()
  for (const line of text.trim().split(/\r?\n/)) {
    const [ids = '', ...parts] = line.split(' ')
    const transformations = parts.map((part) => {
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
      for (let id = first!; id <= last!; id++) table.set(id, transformations)
    }
  }
  return table
}

const gridUrlLoaders = import.meta.glob<string>('./grids/*.gsb', { query: '?url', import: 'default' })

const loading = new Map<string, Promise<void>>()

/** Loads the grids that some transformations need. If a grid is missing, the next best transformation is used. */
export async function loadGrids(transformations: DatumTransformation[]): Promise<void> {
  for (const transformation of transformations.filter(isGrid)) {
    const { shift } = transformation
    if (!loading.has(shift)) loading.set(shift, loadGrid(shift))
    await loading.get(shift)!.catch((error) => {
      console.warn(`Locations may be off by a few meters without the grid ${shift}.`, error)
      if (transformations.includes(transformation))
        transformations.splice(transformations.indexOf(transformation), 1)
    })
  }
}

async function loadGrid(name: string): Promise<void> {
  // A map doesn't wait longer than this for a grid.
  const signal = AbortSignal.timeout(60_000)
  const response = await fetch(await gridUrlLoaders[`./grids/${name}.gsb`]!(), { signal })
  if (!response.ok) throw new Error(`The server returned status ${response.status}.`)
  proj4.nadgrid(name, await response.arrayBuffer())
}

function isGrid({ shift }: DatumTransformation): boolean {
  return /^[A-Z]/.test(shift)
}

/** The best transformation for a location, or undefined if the datum was never used there. */
export function findTransformation(
  transformations: DatumTransformation[],
  [longitude, y]: [number, number],
): DatumTransformation | undefined {
  // On a map that repeats the world, longitudes continue beyond the date line.
  const x = longitude - 360 * Math.round(longitude / 360)
  return transformations.find(({ west, south, east, north }) => {
    const isBetween = west <= east ? x >= west && x <= east : x >= west || x <= east
    return isBetween && y >= south && y <= north
  })
}

/**
 * A system's definition with one transformation for all locations. Without it, longitudes and latitudes stay the same.
 */
export function withTransformation(
  definition: string,
  transformation: DatumTransformation | undefined,
): string {
  const { a, b } = proj4.Proj(definition) as unknown as { a: number; b: number }
  const ellipsoid = a === b ? `+a=${a} +b=${b}` : `+a=${a} +rf=${a / (a - b)}`
  const rest = definition.replace(/\+(datum|ellps|towgs84|a|b|rf)=\S+ ?/g, '')
  if (!transformation) return `${rest} ${ellipsoid}`
  return `${rest} ${ellipsoid} +${isGrid(transformation) ? 'nadgrids' : 'towgs84'}=${transformation.shift}`
}
