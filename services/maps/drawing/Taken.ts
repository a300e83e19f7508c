import addTo from '../../addTo'

export type Box = [left: number, top: number, right: number, bottom: number]

/** More rows than the finest grid has. */
export const cellRows = 2 ** 26
const cellSize = 64

/** What is taken on a map already: no name goes where it would cover something. */
export default class Taken {
  /** By the cells of a grid that each box touches. */
  #boxes = new Map<number, Box[]>()

  has(box: Box): boolean {
    return cellsOf(box, cellSize).some((cell) => this.#boxes.get(cell)?.some((other) => overlap(box, other)))
  }

  add(box: Box) {
    for (const cell of cellsOf(box, cellSize)) addTo(this.#boxes, cell, box)
  }
}

function overlap(a: Box, b: Box): boolean {
  return a[0] < b[2] && b[0] < a[2] && a[1] < b[3] && b[1] < a[3]
}

/** The cells of a grid that a box touches, each as one number. */
export function cellsOf([left, top, right, bottom]: Box, size: number): number[] {
  const cells: number[] = []
  for (let column = Math.floor(left / size); column <= right / size; column++) {
    for (let row = Math.floor(top / size); row <= bottom / size; row++) cells.push(column * cellRows + row)
  }
  return cells
}
