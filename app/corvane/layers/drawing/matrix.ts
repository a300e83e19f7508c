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

export function asMatrix(values: Partial<Matrix>): Matrix {
  return { xx: 1, xy: 0, yx: 0, yy: 1, dx: 0, dy: 0, ...values }
}

export function applyTo({ xx, xy, yx, yy, dx, dy }: Matrix, { x, y }: Pixel): Pixel {
  return { x: xx * x + xy * y + dx, y: yx * x + yy * y + dy }
}

/** Null for a transform that flattens everything to a line or point. */
export function inverse({ xx, xy, yx, yy, dx, dy }: Matrix): Matrix | null {
  const determinant = xx * yy - xy * yx
  if (!determinant) return null
  return {
    xx: yy / determinant,
    xy: -xy / determinant,
    yx: -yx / determinant,
    yy: xx / determinant,
    dx: (xy * dy - yy * dx) / determinant,
    dy: (yx * dx - xx * dy) / determinant,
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
