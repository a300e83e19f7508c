/** Values on a grid of longitude and latitude, row by row from the north. */
export default class WorldGrid {
  constructor(
    readonly values: Float32Array,
    readonly width: number,
    readonly north: number,
    /** Degrees between two values. */
    readonly step: number,
  ) {}

  get height(): number {
    return this.values.length / this.width
  }

  get south(): number {
    return this.north - this.height * this.step
  }

  /** The value at a location, interpolated from the four around it, or undefined outside the grid. */
  at(longitude: number, latitude: number): number | undefined {
    const { width, height, values, step } = this
    const row = (this.north - latitude) / step - 0.5
    if (row < -0.5 || row > height - 0.5) return
    const column = (longitude + 180) / step - 0.5
    const [left, top] = [Math.floor(column), Math.max(0, Math.min(height - 2, Math.floor(row)))]
    const [x, y] = [column - left, Math.max(0, Math.min(1, row - top))]
    const west = ((left % width) + width) % width
    const east = (west + 1) % width
    const upper = values[top * width + west] * (1 - x) + values[top * width + east] * x
    const lower = values[(top + 1) * width + west] * (1 - x) + values[(top + 1) * width + east] * x
    return upper * (1 - y) + lower * y
  }
}
