import MapSymbol, { type SymbolJSON } from './MapSymbol'
import { toPixels, toPoints } from './units'

/** Base of all point symbols. Lengths are in pixels, and angles in degrees clockwise. */
export default abstract class MarkerSymbol extends MapSymbol {
  size = 12
  angle = 0
  /** To the right and upward. */
  xoffset = 0
  yoffset = 0

  setSize(size: number): this {
    this.size = size
    return this
  }

  setAngle(angle: number): this {
    this.angle = angle
    return this
  }

  setOffset(x: number, y: number): this {
    this.xoffset = x
    this.yoffset = y
    return this
  }

  protected readPlacement(json: SymbolJSON): void {
    this.angle = Number(json.angle ?? 0)
    this.xoffset = toPixels(Number(json.xoffset ?? 0))
    this.yoffset = toPixels(Number(json.yoffset ?? 0))
  }

  protected placementToJson() {
    return { angle: this.angle, xoffset: toPoints(this.xoffset), yoffset: toPoints(this.yoffset) }
  }
}
