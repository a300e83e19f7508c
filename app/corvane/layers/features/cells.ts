import Extent from '../../geometry/Extent'
import { worldParts, worldWidth } from '../../geometry/worlds'

/** The length of a cell's side in pixels. */
const cellSize = 1024
/** Cells of the coarsest step are larger than any world. */
const maxStep = 40

/** A square of the world. All views use the same cells, so that what was read once can be reused. */
export interface Cell {
  key: string
  extent: Extent
  /** Details smaller than this many map units aren't visible. */
  detail: number
}

/**
 * The cells that a view overlaps. Their size depends on the map's resolution, and doubles with each step. The grid
 * starts at the world's corner, so that a few large cells cover the whole world.
 */
export function cellsOf(view: Extent, resolution: number): Cell[] {
  const step = Math.floor(Math.log2(resolution))
  const detail = 2 ** step
  const size = cellSize * detail
  const world = worldWidth(view.spatialReference)
  const corner = -world / 2
  const cells = new Map<string, Cell>()
  for (const { xmin, xmax } of worldParts(view.xmin, view.xmax, world)) {
    for (let column = Math.floor((xmin - corner) / size); corner + column * size < xmax; column++) {
      for (let row = Math.floor((view.ymin - corner) / size); corner + row * size < view.ymax; row++) {
        const [x, y] = [corner + column * size, corner + row * size]
        const extent = new Extent(x, y, x + size, y + size, view.spatialReference)
        cells.set(keyOf(step, column, row), { key: keyOf(step, column, row), extent, detail })
      }
    }
  }
  return [...cells.values()]
}

/** The keys of the larger cells that a cell lies in, the smallest first. */
export function* findLargerCells(key: string): Generator<string> {
  let [step, column, row] = key.split(' ').map(Number) as [number, number, number]
  while (step < maxStep) {
    step += 1
    column = Math.floor(column / 2)
    row = Math.floor(row / 2)
    yield keyOf(step, column, row)
  }
}

function keyOf(step: number, column: number, row: number): string {
  return `${step} ${column} ${row}`
}
