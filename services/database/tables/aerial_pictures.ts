import { date, decimal, objectId, text } from '../fields'
import type Table from '../Table'
import { rectangle, townSize } from '../town'

/** The direction of the camera and the sun during a flight. Angles are in degrees, and azimuths start in the north. */
export interface Flight {
  year: number
  taken: number
  sensor: string
  /** How far, and in which direction, buildings lean in the images. */
  offNadir: number
  leanAzimuth: number
  sunElevation: number
  sunAzimuth: number
}

export const flights: Flight[] = [
  {
    year: 2016,
    taken: Date.UTC(2016, 9, 21, 17),
    sensor: 'Plains Survey M1',
    offNadir: 14,
    leanAzimuth: 285,
    sunElevation: 36,
    sunAzimuth: 160,
  },
  {
    year: 2025,
    taken: Date.UTC(2025, 5, 14, 16),
    sensor: 'Plains Survey M3',
    offNadir: 20,
    leanAzimuth: 70,
    sunElevation: 54,
    sunAzimuth: 125,
  },
]

export interface AerialImage {
  /** The ID of the image's record. */
  id: number
  name: string
  flight: Flight
  /** In meters from the town's center. */
  west: number
  south: number
  width: number
  height: number
}

const [columns, rows] = [4, 3]
/** Meters that each image extends into its neighbors. */
const overlap = 120

/** Each flight photographed the town in rows, starting in the northwest. */
export const aerialImages: AerialImage[] = flights.flatMap((flight, index) =>
  Array.from({ length: columns * rows }, (_, number) => {
    const [column, row] = [number % columns, Math.floor(number / columns)]
    const [width, height] = [townSize.width / columns, townSize.height / rows]
    return {
      id: index * columns * rows + number + 1,
      name: `${flight.year}-${row + 1}${column + 1}`,
      flight,
      west: column * width - townSize.width / 2 - overlap,
      south: townSize.height / 2 - (row + 1) * height - overlap,
      width: width + 2 * overlap,
      height: height + 2 * overlap,
    }
  }),
)

const table: Table = {
  name: 'aerial_pictures',
  geometryType: 'corvaneGeometryPolygon',
  fields: [
    objectId,
    text('NAME', 'Name', 20),
    date('TAKEN', 'Taken on'),
    text('SENSOR', 'Camera', 40),
    decimal('OFF_NADIR', 'Off nadir (°)'),
    decimal('SUN_ELEVATION', 'Sun elevation (°)'),
  ],
  *records() {
    for (const { name, flight, west, south, width, height } of aerialImages) {
      yield {
        geometry: rectangle(west, south, width, height),
        attributes: {
          NAME: name,
          TAKEN: flight.taken,
          SENSOR: flight.sensor,
          OFF_NADIR: flight.offNadir,
          SUN_ELEVATION: flight.sunElevation,
        },
      }
    }
  },
}
export default table
