import type Database from '../database/Database'
import type { Parameters } from '../geometry/Operation'
import { type Reference, readReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'

export type Box = [xmin: number, ymin: number, xmax: number, ymax: number]

/** The part of the world that an image shows, and the size of the image. */
export interface View {
  box: Box
  reference: Reference
  width: number
  height: number
  dpi: number
  /** The map's scale: 50000 for 1:50,000. */
  scale: number
}

const largestPicture = 4096
/** How many copies of the world an image can show side by side. */
const mostWorlds = 32
const metresOfDegree = 111_319.490793

/** Reads `bbox`, `size`, `dpi`, and the reference systems. The box is enlarged to the shape of the image. */
export async function readView(database: Database, parameters: Parameters, wkid: number): Promise<View> {
  const given = readNumbers(parameters.bbox, 'bbox', 4) as Box
  const [width, height] = parameters.size ? readNumbers(parameters.size, 'size', 2) : [400, 400]
  if (!(width >= 1 && height >= 1 && width <= largestPicture && height <= largestPicture)) {
    throw new ServiceFault(400, `Images must be 1 to ${largestPicture} pixels wide and high.`)
  }
  const boxReference = await readReference(database, parameters.bboxSR || String(wkid), 'bboxSR')
  const reference = parameters.imageSR
    ? await readReference(database, parameters.imageSR, 'imageSR')
    : boxReference
  const box = await projectBox(database, given, boxReference.srid, reference.srid)
  if (!box) throw new ServiceFault(400, 'The parameter "bbox" is outside the spatial reference.')
  const dpi = Number(parameters.dpi || 96)
  return viewOf(fitted(box, width / height), reference, Math.round(width), Math.round(height), dpi)
}

/** The width of the world in reference systems where it repeats beyond the date line, and 0 in others. */
export function worldOf({ webMercator, geographic }: Reference): number {
  return webMercator ? 2 * 20037508.342787 : geographic ? 360 : 0
}

export function viewOf(box: Box, reference: Reference, width: number, height: number, dpi: number): View {
  if (!(dpi >= 1 && dpi <= 2400))
    throw new ServiceFault(400, 'The resolution must be 1 to 2400 dots per inch.')
  const world = worldOf(reference)
  if (world && box.some((side) => Math.abs(side) > (world * mostWorlds) / 2)) {
    throw new ServiceFault(400, `An image can show the world up to ${mostWorlds} times.`)
  }
  const metres = (box[2] - box[0]) * (reference.geographic ? metresOfDegree : reference.metres)
  return { box, reference, width, height, dpi, scale: ((metres / width) * dpi) / 0.0254 }
}

export function readNumbers(text: string | undefined, name: string, count: number): number[] {
  const numbers = (text ?? '').split(',').map((part) => (part.trim() ? Number(part) : Number.NaN))
  if (numbers.length !== count || !numbers.every(Number.isFinite)) {
    throw new ServiceFault(400, `The parameter "${name}" must contain ${count} numbers.`)
  }
  return numbers
}

function fitted([xmin, ymin, xmax, ymax]: Box, shape: number): Box {
  const [x, y] = [(xmin + xmax) / 2, (ymin + ymax) / 2]
  const width = Math.max(Math.abs(xmax - xmin), Math.abs(ymax - ymin) * shape) || 1e-9
  return [x - width / 2, y - width / shape / 2, x + width / 2, y + width / shape / 2]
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
      const inside =
        from === 4326 && to === 3857 ? Math.max(-85.0511287798066, Math.min(85.0511287798066, y)) : y
      points.push([box[0] + ((box[2] - box[0]) * i) / steps, inside])
    }
  }
  const attempt = (some: number[][]) =>
    database.query<Record<'a' | 'b' | 'c' | 'd', number | null>>(
      `SELECT min(ST_X(p)) AS a, min(ST_Y(p)) AS b, max(ST_X(p)) AS c, max(ST_Y(p)) AS d FROM (
        SELECT ST_Transform(ST_SetSRID(ST_MakePoint((value->>0)::float8, (value->>1)::float8), $2::int), $3::int) AS p
        FROM jsonb_array_elements($1::text::jsonb) AS list(value)) AS points`,
      [JSON.stringify(some), from, to],
    )
  const rows = await attempt(points).catch(async () => {
    // Some points don't exist in the other system. The remaining ones are enough.
    const answers = await Promise.all(points.map((point) => attempt([point]).catch(() => [])))
    return answers.flat()
  })
  const found = rows.filter(({ a, b, c, d }) =>
    [a, b, c, d].every((side) => Number.isFinite(side ?? Number.NaN)),
  )
  if (!found.length) return
  return [
    Math.min(...found.map(({ a }) => a!)),
    Math.min(...found.map(({ b }) => b!)),
    Math.max(...found.map(({ c }) => c!)),
    Math.max(...found.map(({ d }) => d!)),
  ]
}
