import type Projection from 'ol/proj/Projection'
import Extent from '../geometry/Extent'
import { metersPerUnit } from '../geometry/projection'
import { worldWidth } from '../geometry/worlds'
import type SpatialReference from '../SpatialReference'
import type { ViewState } from './ViewState'

/** The limits of a map's coordinate system, and whether the map repeats the world. */
export default class World {
  /** The width of the world in map units, or 0 on a map that doesn't repeat it. */
  readonly width: number
  readonly metersPerUnit: number
  readonly #bounds: number[] | undefined

  constructor(
    readonly reference: SpatialReference,
    readonly projection: Projection,
    repeats: boolean,
  ) {
    this.#bounds = projection.isGlobal() ? projection.getExtent() : undefined
    this.width = repeats ? worldWidth(reference) : 0
    this.metersPerUnit = metersPerUnit(reference)
  }

  /** Clips an extent to the world. Services often give one up to the poles, which Web Mercator has at infinity. */
  clip(extent: Extent): Extent {
    const [, ymin = extent.ymin, , ymax = extent.ymax] = this.#bounds ?? []
    if (extent.ymin >= ymin && extent.ymax <= ymax) return extent
    const { xmin, xmax } = extent
    const [low, high] = [Math.max(ymin, extent.ymin), Math.min(ymax, extent.ymax)]
    return low < high ? new Extent(xmin, low, xmax, high, extent.spatialReference) : extent
  }

  /** Keeps the map's center within the world. */
  constrain({ x, y, resolution }: ViewState): ViewState {
    if (!this.#bounds) return { x, y, resolution }
    const [xmin, ymin, xmax, ymax] = this.#bounds as [number, number, number, number]
    return {
      x: this.width ? x : Math.min(xmax, Math.max(xmin, x)),
      y: Math.min(ymax, Math.max(ymin, y)),
      resolution,
    }
  }

  /** The same view in the copy of the world that has the regular coordinates. */
  normalize(viewState: ViewState): ViewState {
    const { width } = this
    if (!width || !this.#bounds) return viewState
    const worlds = Math.floor((viewState.x - this.#bounds[0]!) / width)
    return worlds ? { ...viewState, x: viewState.x - worlds * width } : viewState
  }

  /** The same view in the copy of the world that is closest to `from`. */
  nearest(viewState: ViewState, from: ViewState): ViewState {
    const worlds = this.width && Math.round((from.x - viewState.x) / this.width)
    return worlds ? { ...viewState, x: viewState.x + worlds * this.width } : viewState
  }
}
