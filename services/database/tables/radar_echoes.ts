import { contours } from 'd3-contour'
import { objectId, smallInteger } from '../fields'
import type Table from '../Table'

const [west, north, columns, rows, cellsPerDegree] = [-126, 50, 900, 390, 15]

/** Made-up rain, as a radar shows it. */
const table: Table = {
  name: 'radar_echoes',
  geometryType: 'corvaneGeometryPolygon',
  fields: [objectId, smallInteger('DBZ', 'Echo strength (dBZ)')],
  *records() {
    const strengths = Array.from({ length: columns * rows }, (_, cell) =>
      strengthAt((cell % columns) / cellsPerDegree, Math.floor(cell / columns) / cellsPerDegree),
    )
    const levels = contours().size([columns, rows]).thresholds([10, 20, 30, 40, 50])(strengths)
    for (const { value, coordinates } of levels) {
      for (const polygon of coordinates) {
        yield {
          geometry: {
            type: 'Polygon',
            coordinates: polygon.map((ring) =>
              ring.map(([x, y]) => [west + x / cellsPerDegree, north - y / cellsPerDegree]),
            ),
          },
          attributes: { DBZ: value },
        }
      }
    }
  },
  completion: [
    // Cut out stronger echoes, which have their own shapes.
    `UPDATE radar_echoes echo SET shape = ST_CollectionExtract(ST_Difference(shape, (
        SELECT ST_Union(shape) FROM radar_echoes WHERE "DBZ" = echo."DBZ" + 10 AND shape && echo.shape)), 3)
      WHERE EXISTS (SELECT FROM radar_echoes WHERE "DBZ" = echo."DBZ" + 10 AND shape && echo.shape)`,
  ],
}
export default table

/** The strength of an echo: wide fronts, broken up by smaller and smaller showers. */
function strengthAt(x: number, y: number): number {
  let [sum, amplitude] = [0, 0.5]
  for (let scale = 1 / 9; scale < 8; scale *= 2) {
    sum += amplitude * noise(x * scale + y * scale * 0.4, y * scale)
    amplitude *= 0.58
  }
  const centerDistance = Math.max(
    Math.abs((2 * x * cellsPerDegree) / columns - 1),
    Math.abs((2 * y * cellsPerDegree) / rows - 1),
  )
  return (sum - 0.67) * 190 - 60 * centerDistance ** 8
}

/** Smooth noise between 0 and 1, with one hill or hollow per unit. */
function noise(x: number, y: number): number {
  const column = Math.floor(x)
  const row = Math.floor(y)
  const right = smoothstep(x - column)
  const above = mix(height(column, row), height(column + 1, row), right)
  const below = mix(height(column, row + 1), height(column + 1, row + 1), right)
  return mix(above, below, smoothstep(y - row))
}

function height(column: number, row: number): number {
  const value = Math.sin(column * 127.1 + row * 311.7) * 43758.5453
  return value - Math.floor(value)
}

function smoothstep(t: number): number {
  return t * t * (3 - 2 * t)
}

function mix(from: number, to: number, t: number): number {
  return from + (to - from) * t
}
