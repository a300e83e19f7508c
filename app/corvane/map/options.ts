import type Extent from '../geometry/Extent'
import type { ExtentJSON, PointJSON } from '../geometry/Geometry'
import type Point from '../geometry/Point'
import type InfoWindowBase from '../InfoWindowBase'
import type SpatialReference from '../SpatialReference'
import type { LevelOfDetail, ScaleLimits } from './Scales'
import type { Cover } from './Stand'

/** What a map shows; a stored configuration gives texts for numbers, too. */
export interface View {
  extent?: Extent | ExtentJSON
  /** A point, or longitude and latitude. */
  center?: Point | PointJSON | [number, number]
  /** The level; `scale` counts only without it. */
  zoom?: number | string
  scale?: number | string
  /** Whether `extent` is shown whole; otherwise the nearest level is taken. */
  fitExtent?: boolean
  /** What lay over the map when somebody chose it: beside something else they see the same. */
  cover?: Cover
}

/** What a map is made with. Its own view is where it is at home. */
export interface MapOptions extends ScaleLimits, View {
  /** What it shows at first instead, as far as that is named. */
  firstView?: View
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
