import type Database from '../database/Database'
import type { Parameters } from '../geometry/Operation'
import { readSpatialReference, type SpatialReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'

export type Box = [xmin: number, ymin: number, xmax: number, ymax: number]

/** The part of the world that an image shows, and the size of the image. */
export interface View {
  box: Box
  reference: SpatialReference
  width: number
  height: number
  dpi: number
  /** The map's scale: 50000 for 1:50,000. */
  scale: number
}

const maxImageSize = 4096
/** How many copies of the world an image can show side by side. */
const maxWorlds = 32
const metersPerDegree = 111_319.490793

/** Reads `bbox`, `size`, `dpi`, and the reference systems. The box is enlarged to the shape of the image. */
export async function readView(database: Database, parameters: Parameters, wkid: number): Promise<View> {
  const requestedBox = readNumbers(parameters.bbox, 'bbox', 4) as Box
  const [width, height] = parameters.size ? readNumbers(parameters.size, 'size', 2) : [400, 400]
  if (!(width >= 1 && height >= 1 && width <= maxImageSize && height <= maxImageSize)) {
    throw new ServiceFault(400, `Images must be 1 to ${maxImageSize} pixels wide and high.`)
  }
  const boxReference = await readSpatialReference(database, parameters.bboxSR || String(wkid), 'bboxSR')
  const reference = parameters.imageSR
    ? await readSpatialReference(database, parameters.imageSR, 'imageSR')
    : boxReference
  const box = await projectBox(database, requestedBox, boxReference.srid, reference.srid)
  if (!box) throw new ServiceFault(400, 'The parameter "bbox" is outside the spatial reference.')
  const dpi = Number(parameters.dpi || 96)
  return viewOf(fitToShape(box, width / height), reference, Math.round(width), Math.round(height), dpi)
}

/** The width of the world in reference systems where it repeats beyond the date line, and 0 in others. */
export function worldWidthOf({ webMercator, geographic }: SpatialReference): number {
  return webMercator ? 2 * 20037508.342787 : geographic ? 360 : 0
}

export function viewOf(
  box: Box,
  reference: SpatialReference,
  width: number,
  height: number,
  dpi: number,
): View {
  if (!(dpi >= 1 && dpi <= 2400))
    throw new ServiceFault(400, 'The resolution must be 1 to 2400 dots per inch.')
  const worldWidth = worldWidthOf(reference)
  if (worldWidth && box.some((side) => Math.abs(side) > (worldWidth * maxWorlds) / 2)) {
    throw new ServiceFault(400, `An image can show the world up to ${maxWorlds} times.`)
  }
  const meters = (box[2] - box[0]) * (reference.geographic ? metersPerDegree : reference.metersPerUnit)
  return { box, reference, width, height, dpi, scale: ((meters / width) * dpi) / 0.0254 }
}

export function readNumbers(text: string | undefined, name: string, count: number): number[] {
  const numbers = (text ?? '').split(',').map((part) => (part.trim() ? Number(part) : Number.NaN))
  if (numbers.length !== count || !numbers.every(Number.isFinite)) {
    throw new ServiceFault(400, `The parameter "${name}" must contain ${count} numbers.`)
  }
  return numbers
}

function fitToShape([xmin, ymin, xmax, ymax]: Box, aspectRatio: number): Box {
  const [x, y] = [(xmin + xmax) / 2, (ymin + ymax) / 2]
  const width = Math.max(Math.abs(xmax - xmin), Math.abs(ymax - ymin) * aspectRatio) || 1e-9
  return [x - width / 2, y - width / aspectRatio / 2, x + width / 2, y + width / aspectRatio / 2]
}

/** The bounds of a box in another reference system, or undefined if the box is outside that system. */
export async function projectBox(
  database: Database,
  box: Box,
  from: number,
  to: number,
): Promise<Box | undefined> {
  if (from === to) return box
  const steps = 12
  const points: number[][] = []
  for (let i = 0; i <= steps; i++) {
    for (let j = 0; j <= steps; j++) {
      const y = box[1] + ((box[3] - box[1]) * j) / steps
      // The poles are at infinity in Web Mercator.
      const clampedY =
        from === 4326 && to === 3857 ? Math.max(-85.0511287798066, Math.min(85.0511287798066, y)) : y
      points.push([box[0] + ((box[2] - box[0]) * i) / steps, clampedY])
    }
  }
  const project = (list: number[][]) =>
    database.query<Record<'xmin' | 'ymin' | 'xmax' | 'ymax', number | null>>(
      `SELECT min(ST_X(point)) AS xmin, min(ST_Y(point)) AS ymin,
        max(ST_X(point)) AS xmax, max(ST_Y(point)) AS ymax FROM (
        SELECT ST_Transform(ST_SetSRID(ST_MakePoint((value->>0)::float8, (value->>1)::float8), $2::int), $3::int) AS point
        FROM jsonb_array_elements($1::text::jsonb) AS list(value)) AS points`,
      [JSON.stringify(list), from, to],
    )
  const rows = await project(points).catch(async () => {
    // Some points don't exist in the other system. The remaining ones are enough.
    const results = await Promise.all(points.map((point) => project([point]).catch(() => [])))
    return results.flat()
  })
  const valid = rows.filter(({ xmin, ymin, xmax, ymax }) =>
    [xmin, ymin, xmax, ymax].every((side) => Number.isFinite(side ?? Number.NaN)),
  )
  if (!valid.length) return
  return [
    Math.min(...valid.map(({ xmin }) => xmin!)),
    Math.min(...valid.map(({ ymin }) => ymin!)),
    Math.max(...valid.map(({ xmax }) => xmax!)),
    Math.max(...valid.map(({ ymax }) => ymax!)),
  ]
}
