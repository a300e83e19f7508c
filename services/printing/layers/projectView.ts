import { type Canvas, createCanvas, type Image } from '@napi-rs/canvas'
import type Database from '../../database/Database'
import type { SpatialReference } from '../../geometry/references'
import type { Box, View } from '../../maps/readMap'
import ServiceFault from '../../ServiceFault'

/** An image is divided into this many pieces per side. Each piece is only moved, rotated, and stretched. */
const piecesPerSide = 40

/** A view in another coordinate system. */
export interface ProjectedView {
  /** The view's extent in that system. */
  box: Box
  /** The corners of all pieces in that system, row by row from the top left. */
  corners: { x: number; y: number }[]
}

export async function projectView(
  database: Database,
  { box, reference }: View,
  to: SpatialReference,
): Promise<ProjectedView> {
  const [left, bottom, right, top] = box
  const fractions = Array.from({ length: piecesPerSide + 1 }, (_, step) => step / piecesPerSide)
  const positions = fractions.flatMap((down) =>
    fractions.map((across) => [left + (right - left) * across, top - (top - bottom) * down]),
  )
  const corners = await database
    .query<{ x: number; y: number }>(
      `SELECT ST_X(p) AS x, ST_Y(p) AS y FROM (
        SELECT index, ST_Transform(ST_SetSRID(ST_MakePoint((value->>0)::float8, (value->>1)::float8), $2::int), $3::int) AS p
        FROM jsonb_array_elements($1::text::jsonb) WITH ORDINALITY AS list(value, index)) AS points ORDER BY index`,
      [JSON.stringify(positions), reference.srid, to.srid],
    )
    .catch(() => [])
  if (!corners.length || !corners.every(({ x, y }) => Number.isFinite(x) && Number.isFinite(y)))
    throw new ServiceFault(400, 'Its server has no spatial reference that covers this whole map.')
  // Let longitudes continue beyond the date line, where the database starts over.
  if (to.geographic) {
    for (const [index, corner] of corners.entries()) {
      const previous = corners[index % (piecesPerSide + 1) ? index - 1 : index - piecesPerSide - 1]
      if (previous) corner.x += Math.round((previous.x - corner.x) / 360) * 360
    }
  }
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)]
  return { box: [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)], corners }
}

/** Reprojects an image of the other system's box to the view. */
export function reprojectImage(
  image: Image,
  { box, corners }: ProjectedView,
  width: number,
  height: number,
): Canvas {
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  const [left, bottom, right, top] = box
  const cornerOf = (row: number, column: number) => {
    const { x, y } = corners[row * (piecesPerSide + 1) + column]
    return [((x - left) / (right - left)) * image.width, ((top - y) / (top - bottom)) * image.height]
  }
  // Use whole pixels, so that no seams are visible.
  const edges = (length: number) =>
    Array.from({ length: piecesPerSide + 1 }, (_, step) => Math.round((step * length) / piecesPerSide))
  const [columns, rows] = [edges(width), edges(height)]
  for (let row = 0; row < piecesPerSide; row++) {
    for (let column = 0; column < piecesPerSide; column++) {
      const [x, y] = [columns[column], rows[row]]
      const [pieceWidth, pieceHeight] = [columns[column + 1] - x, rows[row + 1] - y]
      const [ax, ay] = cornerOf(row, column)
      const [bx, by] = cornerOf(row, column + 1)
      const [cx, cy] = cornerOf(row + 1, column)
      const area = (bx - ax) * (cy - ay) - (cx - ax) * (by - ay)
      if (!pieceWidth || !pieceHeight || !area) continue
      const xx = (pieceWidth * (cy - ay)) / area
      const xy = (-pieceWidth * (cx - ax)) / area
      const yx = (-pieceHeight * (by - ay)) / area
      const yy = (pieceHeight * (bx - ax)) / area
      context.save()
      context.beginPath()
      context.rect(x, y, pieceWidth, pieceHeight)
      context.clip()
      context.transform(xx, yx, xy, yy, x - xx * ax - xy * ay, y - yx * ax - yy * ay)
      context.drawImage(image, 0, 0)
      context.restore()
    }
  }
  return canvas
}
