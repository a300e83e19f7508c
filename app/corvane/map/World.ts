import type Projection from 'ol/proj/Projection'
import type SpatialReference from '../SpatialReference'
import type { Stand } from './Stand'

/** What a map's coordinate system can show: its bounds, and whether the world goes round. */
export default class World {
  /** Map units around the world on a map that repeats it, else 0. */
  readonly width: number
  readonly metresPerUnit: number
  readonly #bounds: number[] | undefined

  constructor(
    readonly reference: SpatialReference,
    readonly projection: Projection,
    repeats: boolean,
  ) {
    this.#bounds = projection.isGlobal() ? projection.getExtent() : undefined
    const [xmin = 0, , xmax = 0] = this.#bounds ?? []
    this.width = repeats ? xmax - xmin : 0
    this.metresPerUnit = projection.getMetersPerUnit() ?? 1
  }

  /** The middle of the map stays on the world. */
  hold({ x, y, resolution }: Stand): Stand {
    if (!this.#bounds) return { x, y, resolution }
    const [xmin, ymin, xmax, ymax] = this.#bounds as [number, number, number, number]
    return {
      x: this.width ? x : Math.min(xmax, Math.max(xmin, x)),
      y: Math.min(ymax, Math.max(ymin, y)),
      resolution,
    }
  }

  /** The same view in the copy of the world that holds the usual coordinates. */
  normalize(stand: Stand): Stand {
    const { width } = this
    if (!width || !this.#bounds) return stand
    const turns = Math.floor((stand.x - this.#bounds[0]!) / width)
    return turns ? { ...stand, x: stand.x - turns * width } : stand
  }
}
