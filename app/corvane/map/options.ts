import type Extent from '../geometry/Extent'
import type { ExtentJSON, PointJSON } from '../geometry/Geometry'
import type Point from '../geometry/Point'
import type InfoWindowBase from '../InfoWindowBase'
import type SpatialReference from '../SpatialReference'
import type { LevelOfDetail, ScaleLimits } from './Scales'

/** What a map is made with; a stored configuration gives texts for numbers, too. */
export interface MapOptions extends ScaleLimits {
  extent?: Extent | ExtentJSON
  /** A point, or longitude and latitude. */
  center?: Point | PointJSON | [number, number]
  /** The level at the start; `scale` counts only without it. */
  zoom?: number | string
  scale?: number | string
  /** Whether the first `extent` is shown whole; otherwise the nearest level is taken. */
  fitExtent?: boolean
  /** The levels, in place of those of the lowest layer. */
  lods?: LevelOfDetail[]
  spatialReference?: SpatialReference
  /** The name of the base map, kept for `getBasemap`. */
  basemap?: string
  infoWindow?: InfoWindowBase
  showInfoWindowOnClick?: boolean
  /** The buttons to zoom with. */
  isZoomSlider?: boolean
  slider?: boolean
  showAttribution?: boolean
  /** Whether the world goes round. */
  wrapAround180?: boolean
  /** False leaves it to the caller to call `resize`. */
  autoResize?: boolean
}
