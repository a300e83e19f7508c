import type SpatialReference from '../SpatialReference'
import type { SpatialReferenceJSON } from '../SpatialReference'
import Extent from './Extent'

/** A box given by its top-left corner and its size, on the screen or on the map. */
export default class Rect {
  readonly type = 'rect'
  readonly declaredClass = 'corvane.geometry.Rect'

  constructor(
    public x: number,
    public y: number,
    public width: number,
    public height: number,
    public spatialReference?: SpatialReference,
  ) {}

  /** Only for a box in map coordinates, where y increases upward. */
  getExtent(): Extent {
    const { x, y, width, height } = this
    return new Extent(x, y - height, x + width, y, this.spatialReference)
  }

  toJson(): { x: number; y: number; width: number; height: number; spatialReference?: SpatialReferenceJSON } {
    const { x, y, width, height, spatialReference } = this
    return { x, y, width, height, ...(spatialReference && { spatialReference: spatialReference.toJson() }) }
  }
}
