import ServiceFault from '../ServiceFault'

interface PointJson {
  x: number
  y: number
  spatialReference?: object
}

/** Reads a point from JSON text, or from two numbers. */
export default function readPoint(text = '', name = 'geometry'): PointJson {
  const numbers = text.split(',').map((part) => (part.trim() ? Number(part) : Number.NaN))
  if (numbers.length === 2 && numbers.every(Number.isFinite)) return { x: numbers[0], y: numbers[1] }
  try {
    const point = JSON.parse(text) as PointJson
    if (Number.isFinite(point.x) && Number.isFinite(point.y)) return point
  } catch {
    // The error below says what is wrong.
  }
  throw new ServiceFault(400, `The parameter "${name}" is not a point.`)
}
