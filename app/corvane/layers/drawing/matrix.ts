/** An affine transform of pixels: x' = xx·x + xy·y + dx, y' = yx·x + yy·y + dy. */
export interface Matrix {
  xx: number
  xy: number
  yx: number
  yy: number
  dx: number
  dy: number
}

export interface Pixel {
  x: number
  y: number
}

export function asMatrix(part: Partial<Matrix>): Matrix {
  return { xx: 1, xy: 0, yx: 0, yy: 1, dx: 0, dy: 0, ...part }
}

export function applyTo({ xx, xy, yx, yy, dx, dy }: Matrix, { x, y }: Pixel): Pixel {
  return { x: xx * x + xy * y + dx, y: yx * x + yy * y + dy }
}

/** Null for a transform that flattens everything to a line or point. */
export function inverse({ xx, xy, yx, yy, dx, dy }: Matrix): Matrix | null {
  const size = xx * yy - xy * yx
  if (!size) return null
  return {
    xx: yy / size,
    xy: -xy / size,
    yx: -yx / size,
    yy: xx / size,
    dx: (xy * dy - yy * dx) / size,
    dy: (yx * dx - xx * dy) / size,
  }
}

/** The transform that does `second` after `first`. */
export function multiply(second: Matrix, first: Matrix): Matrix {
  return {
    xx: second.xx * first.xx + second.xy * first.yx,
    xy: second.xx * first.xy + second.xy * first.yy,
    yx: second.yx * first.xx + second.yy * first.yx,
    yy: second.yx * first.xy + second.yy * first.yy,
    dx: second.xx * first.dx + second.xy * first.dy + second.dx,
    dy: second.yx * first.dx + second.yy * first.dy + second.dy,
  }
}
