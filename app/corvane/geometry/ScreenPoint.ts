/** Pixels from the top-left corner of the map's container, y downward. */
export default class ScreenPoint {
  readonly type = 'point'
  readonly declaredClass = 'corvane.geometry.ScreenPoint'

  constructor(
    public x: number,
    public y: number,
  ) {}

  offset(dx: number, dy: number): ScreenPoint {
    return new ScreenPoint(this.x + dx, this.y + dy)
  }

  toJson(): { x: number; y: number } {
    return { x: this.x, y: this.y }
  }
}
