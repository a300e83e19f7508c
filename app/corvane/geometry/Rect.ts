import type SpatialReference from '../SpatialReference'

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
}
