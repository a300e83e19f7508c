/** What both pages show: the same services, the same records. */
export const baseMap = '/server/rest/services/Light/MapServer'
export const cities = '/server/rest/services/World/FeatureServer/0'
const counties = '/server/rest/services/UnitedStates/FeatureServer/1'

/** The map's first view can be set in the page's URL: `?at=longitude,latitude,level`. */
const [longitude = 0, latitude = 20, zoom = 3] = (new URLSearchParams(location.search).get('at') ?? '')
  .split(',')
  .filter(Boolean)
  .map(Number)
export const start = { center: [longitude, latitude] as [number, number], zoom }

export type Place = [x: number, y: number]

/** The functions that the benchmark calls in each page. */
export interface Bench {
  /** Draws 50,000 points or 10,000 polygons, and resolves when they are visible. */
  draw(kind: 'points' | 'polygons'): Promise<void>
  /** Requests 2,000 records with their geometries, and resolves when they can be used. */
  query(): Promise<number>
}

declare global {
  interface Window {
    bench: Bench
  }
}

export const queryParameters = {
  where: 'POPULATION > 20000',
  outFields: '*',
  returnGeometry: 'true',
  outSR: '102100',
  resultRecordCount: '2000',
}

export async function readPoints(): Promise<Place[]> {
  const features = await readAll<{ x: number; y: number }>(cities, 50_000)
  return features.map(({ x, y }) => [x, y])
}

/** There are only about 3,000 counties, so they are repeated, row by row, until there are enough. */
export async function readPolygons(): Promise<Place[][][]> {
  const counted = await readAll<{ rings: Place[][] }>(counties, 3000)
  return Array.from({ length: 10_000 }, (_, i) => {
    const shift = Math.floor(i / counted.length) * 3_500_000
    return counted[i % counted.length]!.rings.map((ring) => ring.map(([x, y]): Place => [x, y - shift]))
  })
}

async function readAll<Shape>(layer: string, count: number): Promise<Shape[]> {
  const found: Shape[] = []
  while (found.length < count) {
    const parameters = new URLSearchParams({
      f: 'json',
      where: '1=1',
      outSR: '102100',
      returnGeometry: 'true',
      resultOffset: String(found.length),
      resultRecordCount: String(Math.min(2000, count - found.length)),
    })
    const { features, error } = await (await fetch(`${layer}/query?${parameters}`)).json()
    if (error || !features.length) throw new Error(error?.message ?? `${layer} has too few records.`)
    found.push(...features.map(({ geometry }: { geometry: Shape }) => geometry))
  }
  return found
}
