import { type GeometryJson, outlineOf } from '../../geometry/json'

/** A geometry that is ready to draw. Each line contains coordinates in pixels: x, y, x, y. */
export interface Shape {
  kind: 'point' | 'line' | 'polygon'
  lines: Float64Array[]
}

export type ToPixels = (x: number, y: number) => [number, number]

export function shapeOf(geometry: GeometryJson, toPixels: ToPixels): Shape {
  const toLine = (points: number[][]) => Float64Array.from(points.flatMap(([x, y]) => toPixels(x, y)))
  if ('rings' in geometry) return { kind: 'polygon', lines: geometry.rings.map(toLine) }
  if ('paths' in geometry) return { kind: 'line', lines: geometry.paths.map(toLine) }
  if ('points' in geometry) return { kind: 'point', lines: geometry.points.map((point) => toLine([point])) }
  if ('x' in geometry) return { kind: 'point', lines: [toLine([[Number(geometry.x), Number(geometry.y)]])] }
  return { kind: 'polygon', lines: [toLine(outlineOf(geometry))] }
}

/** Reads consecutive geometries in the database's binary format, and converts them to pixels. */
export function readShapes(bytes: Uint8Array, toPixels: ToPixels): Shape[] {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const shapes: Shape[] = []
  let lines: Float64Array[]
  let kind: Shape['kind']
  let offset = 0
  while (offset < bytes.byteLength) {
    lines = []
    kind = 'point'
    read()
    shapes.push({ kind, lines })
  }
  return shapes

  function read() {
    const isLittleEndian = view.getUint8(offset) === 1
    const code = view.getUint32(offset + 1, isLittleEndian)
    // Higher numbers indicate a reference system, heights, and measures.
    const type = (code & 0xffff) % 1000
    const dimensions = 2 + Number(!!(code & 0x80000000)) + Number(!!(code & 0x40000000))
    offset += code & 0x20000000 ? 9 : 5
    const readCount = () => {
      offset += 4
      return view.getUint32(offset - 4, isLittleEndian)
    }
    const readLine = (length: number) => {
      const points = new Float64Array(length * 2)
      for (let i = 0; i < length; i++) {
        const [x, y] = toPixels(
          view.getFloat64(offset, isLittleEndian),
          view.getFloat64(offset + 8, isLittleEndian),
        )
        points[2 * i] = x
        points[2 * i + 1] = y
        offset += dimensions * 8
      }
      lines.push(points)
    }
    if (type === 1) {
      readLine(1)
    } else if (type === 2) {
      kind = 'line'
      readLine(readCount())
    } else if (type === 3) {
      for (let ringsLeft = readCount(); ringsLeft > 0; ringsLeft--) readLine(readCount())
      kind = 'polygon'
    } else for (let partsLeft = readCount(); partsLeft > 0; partsLeft--) read()
  }
}

export function boundsOf(lines: Float64Array[]): [number, number, number, number] {
  const bounds: [number, number, number, number] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const line of lines) {
    for (let i = 0; i < line.length; i += 2) {
      if (line[i] < bounds[0]) bounds[0] = line[i]
      if (line[i] > bounds[2]) bounds[2] = line[i]
      if (line[i + 1] < bounds[1]) bounds[1] = line[i + 1]
      if (line[i + 1] > bounds[3]) bounds[3] = line[i + 1]
    }
  }
  return bounds
}
