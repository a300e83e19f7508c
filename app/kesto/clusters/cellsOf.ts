import type Point from 'corvane/geometry/Point'
import { worldWidth } from 'corvane/geometry/worlds'
import type Graphic from 'corvane/graphic'
import type CorvaneMap from 'corvane/map'

export type View = Pick<CorvaneMap, 'extent' | 'width' | 'height' | 'wrapAround180'>

export interface Cell<Member> {
  /** The mean location of its members, in the copy of the world that the view shows. */
  x: number
  y: number
  members: Member[]
}

/**
 * The occupied cells of a grid over the view, row by row from the top left. Cells have `size` pixels on each side. Each
 * point in the view is in exactly one cell, even if it is on a border, and other points are in none.
 */
export default function cellsOf<Member extends Pick<Graphic, 'geometry'>>(
  features: readonly Member[],
  { extent, width, height, wrapAround180 }: View,
  size: number,
): Cell<Member>[] {
  const { xmin, ymax } = extent
  const [viewWidth, viewHeight] = [extent.getWidth(), extent.getHeight()]
  const [columns, rows] = [Math.ceil(width / size), Math.ceil(height / size)]
  const [cellWidth, cellHeight] = [(viewWidth / width) * size, (viewHeight / height) * size]
  const wrapWidth = wrapAround180 ? worldWidth(extent.spatialReference) : 0
  const cells = new Map<number, Cell<Member>>()
  for (const member of features) {
    const { x, y } = (member.geometry ?? nowhere) as Point
    const offsetY = ymax - y
    // Beyond the date line, the view continues at the other end of the world.
    const offsetX = wrapWidth ? x - xmin - Math.floor((x - xmin) / wrapWidth) * wrapWidth : x - xmin
    if (!(offsetX >= 0 && offsetX <= viewWidth && offsetY >= 0 && offsetY <= viewHeight)) continue
    const column = Math.min(Math.floor(offsetX / cellWidth), columns - 1)
    const index = Math.min(Math.floor(offsetY / cellHeight), rows - 1) * columns + column
    let cell = cells.get(index)
    if (!cell) cells.set(index, (cell = { x: 0, y: 0, members: [] }))
    const { members } = cell
    members.push(member)
    cell.x += (xmin + offsetX - cell.x) / members.length
    cell.y += (y - cell.y) / members.length
  }
  return [...cells].sort(([a], [b]) => a - b).map(([, cell]) => cell)
}

const nowhere = { x: Number.NaN, y: Number.NaN }
