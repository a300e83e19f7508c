export type Box = [left: number, top: number, right: number, bottom: number]

/** More rows than any grid has, so that each cell gets its own number. */
export const cellRows = 2 ** 26
const cellSize = 64

/** The boxes that are taken on a map, stored by grid cell. Labels go only where they don't overlap any. */
export default class CollisionIndex {
  #boxes = new Map<number, Box[]>()

  /** Whether the box overlaps another one, except for those that it may cover. */
  has(box: Box, mayCover?: (other: Box) => boolean): boolean {
    const isInTheWay = (other: Box) => overlap(box, other) && !mayCover?.(other)
    return cellsOf(box, cellSize).some((cell) => this.#boxes.get(cell)?.some(isInTheWay))
  }

  add(box: Box): void {
    for (const cell of cellsOf(box, cellSize)) {
      const boxes = this.#boxes.get(cell)
      if (boxes) boxes.push(box)
      else this.#boxes.set(cell, [box])
    }
  }
}

function overlap(a: Box, b: Box): boolean {
  return a[0] < b[2] && b[0] < a[2] && a[1] < b[3] && b[1] < a[3]
}

/** The cells of a grid that a box touches. Each cell has one number. */
export function cellsOf([left, top, right, bottom]: Box, size: number): number[] {
  const cells: number[] = []
  for (let column = Math.floor(left / size); column <= right / size; column++)
    for (let row = Math.floor(top / size); row <= bottom / size; row++) cells.push(column * cellRows + row)
  return cells
}
