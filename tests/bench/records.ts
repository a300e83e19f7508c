/** What both pages show: the same services, the same records. */
export const basemapUrl = '/server/rest/services/Light/MapServer'
export const citiesUrl = '/server/rest/services/World/FeatureServer/0'
const countiesUrl = '/server/rest/services/UnitedStates/FeatureServer/1'

/** The map's first view can be set in the page's URL: `?at=longitude,latitude,level`. */
const [longitude = 0, latitude = 20, zoom = 3] = (new URLSearchParams(location.search).get('at') ?? '')
  .split(',')
  .filter(Boolean)
  .map(Number)
export const initialView = { center: [longitude, latitude] as [number, number], zoom }

export type Coordinates = [x: number, y: number]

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

export async function readPoints(): Promise<Coordinates[]> {
  const features = await readAll<{ x: number; y: number }>(citiesUrl, 50_000)
  return features.map(({ x, y }) => [x, y])
}

/** There are only about 3,000 counties, so they are repeated, row by row, until there are enough. */
export async function readPolygons(): Promise<Coordinates[][][]> {
  const loaded = await readAll<{ rings: Coordinates[][] }>(countiesUrl, 3000)
  return Array.from({ length: 10_000 }, (_, i) => {
    const shift = Math.floor(i / loaded.length) * 3_500_000
    return loaded[i % loaded.length]!.rings.map((ring) => ring.map(([x, y]): Coordinates => [x, y - shift]))
  })
}

async function readAll<Shape>(layer: string, count: number): Promise<Shape[]> {
  const geometries: Shape[] = []
  while (geometries.length < count) {
    const parameters = new URLSearchParams({
      f: 'json',
      where: '1=1',
      outSR: '102100',
      returnGeometry: 'true',
      resultOffset: String(geometries.length),
      resultRecordCount: String(Math.min(2000, count - geometries.length)),
    })
    const { features, error } = await (await fetch(`${layer}/query?${parameters}`)).json()
    if (error || !features.length) throw new Error(error?.message ?? `${layer} has too few records.`)
    geometries.push(...features.map(({ geometry }: { geometry: Shape }) => geometry))
  }
  return geometries
}
