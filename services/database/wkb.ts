import type { Position, Shape } from './Table'

const codes: Record<Shape['type'], number> = {
  Point: 1,
  LineString: 2,
  Polygon: 3,
  MultiPoint: 4,
  MultiLineString: 5,
  MultiPolygon: 6,
}
/** The limit of web Mercator, where the poles would be infinitely far away. */
const maxLatitude = 85.0511287798066
const radius = 6378137

/** Converts a shape in degrees to the database's binary format, in web Mercator. */
export default function toBinary(shape: Shape): string {
  const parts: Buffer[] = []
  write(shape, true)
  return Buffer.concat(parts).toString('hex')

  function write({ type, coordinates }: Shape, isFirst = false) {
    const header = Buffer.alloc(isFirst ? 9 : 5)
    header.writeUInt8(1)
    header.writeUInt32LE(codes[type] + (isFirst ? 0x20000000 : 0), 1)
    if (isFirst) header.writeUInt32LE(3857, 5)
    parts.push(header)
    if (type === 'Point') writePositions([coordinates])
    else if (type === 'LineString') {
      writeCount(coordinates.length)
      writePositions(coordinates)
    } else if (type === 'Polygon') {
      writeCount(coordinates.length)
      for (const ring of coordinates) {
        writeCount(ring.length)
        writePositions(ring)
      }
    } else {
      writeCount(coordinates.length)
      const partType = type.replace('Multi', '')
      for (const part of coordinates) write({ type: partType, coordinates: part } as Shape)
    }
  }

  function writeCount(count: number) {
    const bytes = Buffer.alloc(4)
    bytes.writeUInt32LE(count)
    parts.push(bytes)
  }

  function writePositions(positions: Position[]) {
    const bytes = Buffer.alloc(positions.length * 16)
    positions.forEach((position, index) => {
      const [x, y] = toWebMercator(position)
      bytes.writeDoubleLE(x, index * 16)
      bytes.writeDoubleLE(y, index * 16 + 8)
    })
    parts.push(bytes)
  }
}

/** Rounds to centimeters, which is more precise than the data, and short to write. */
export function toWebMercator([longitude, latitude]: Position): Position {
  const clamped = Math.max(-maxLatitude, Math.min(maxLatitude, latitude))
  const y = radius * Math.log(Math.tan(Math.PI / 4 + (clamped * Math.PI) / 360))
  return [round((longitude * Math.PI * radius) / 180), round(y)]
}

function round(value: number): number {
  return Math.round(value * 100) / 100
}
