export type Box = [left: number, top: number, right: number, bottom: number]

const cell = 64

/** What is taken of a picture, by the cells of a grid, so that no text covers another. */
export default class Places {
  #taken = new Map<number, Box[]>()

  take(box: Box): void {
    for (const key of cellsOf(box)) {
      const boxes = this.#taken.get(key)
      if (boxes) boxes.push(box)
      else this.#taken.set(key, [box])
    }
  }

  /** Whether nothing is there but `own`. */
  isFree(box: Box, own?: Box): boolean {
    const isInTheWay = (other: Box) => other !== own && overlap(box, other)
    return !cellsOf(box).some((key) => this.#taken.get(key)?.some(isInTheWay))
  }
}

function cellsOf([left, top, right, bottom]: Box): number[] {
  const cells: number[] = []
  for (let column = Math.floor(left / cell); column <= right / cell; column++)
    for (let row = Math.floor(top / cell); row <= bottom / cell; row++) cells.push(column * 1e4 + row)
  return cells
}

function overlap(a: Box, b: Box): boolean {
  return a[0] < b[2] && b[0] < a[2] && a[1] < b[3] && b[1] < a[3]
}
